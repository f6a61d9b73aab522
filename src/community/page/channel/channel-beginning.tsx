import { useChannelHeading } from '../use-channel-heading.tsx';

/** The channel's name and topic, above its first messages. Only shown if there is enough room. */
export function ChannelBeginning() {
  const { glyph, title, topic } = useChannelHeading();
  return (
    <div className="-order-1 min-h-0 flex-1 [container-type:size]">
      <div className="hidden h-full flex-col justify-end gap-1 px-4 pb-2 swipes:px-3 [@container(min-height:12rem)]:flex">
        <span className="cut mb-2 grid size-14 place-items-center bg-wash-2 text-muted-foreground">
          {glyph('size-7')}
        </span>
        <h2 className="text-xl font-semibold wrap-anywhere">{title}</h2>
        {topic && <p className="max-w-[44rem] text-muted-foreground wrap-anywhere">{topic}</p>}
      </div>
    </div>
  );
}
