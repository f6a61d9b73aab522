'use no memo';

import { useAuthor } from '#src/core/profiles/use-author.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useAuthorDisplay } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { ReactionTally } from '#src/chat/timeline/fold/types.ts';
import { PersonAvatar } from '../person-avatar.tsx';
import { tintOf } from '../row/name-look.ts';
import { EmojiGlyph } from './emoji-glyph.tsx';
import type { ReactionImage } from './reaction-image.ts';

const EmojiSourceFooter = lazyPart(
  'page',
  async () => (await import('#src/personal/emoji/source/emoji-source-card.tsx')).EmojiSourceFooter,
);

const COUNT = { id: 'reactionBar.count', defaultMessage: '{count, plural, one {# reaction} other {# reactions}}' };
/** Further rows are scrolled. */
const VISIBLE_ROWS = 6;

export interface ReactionCardProps {
  readonly tally: ReactionTally;
  readonly image: ReactionImage;
}

/** Lists who reacted with this emoji. */
export function ReactionCard({ tally: { key, count, pubkeys }, image }: ReactionCardProps) {
  const { formatMessage } = useAppIntl();
  const title = formatMessage(COUNT, { count });
  const reactors = pubkeys.map((pubkey) => <ReactorRow key={pubkey} pubkey={pubkey} />);
  return (
    <>
      <div className="flex items-center gap-2 border-b border-line px-3 py-2">
        <EmojiGlyph
          emojiKey={key}
          url={image.url}
          className="inline-block h-8 max-w-full truncate text-2xl leading-8"
        />
        <span className="text-sm text-muted-foreground">{title}</span>
      </div>
      {image.url && (
        <SeldomPart>
          <EmojiSourceFooter url={image.url} author={image.source} />
        </SeldomPart>
      )}
      {pubkeys.length > VISIBLE_ROWS ? (
        <ScrollArea aria-label={title} className="max-h-48 p-1">
          {reactors}
        </ScrollArea>
      ) : (
        <div className="p-1">{reactors}</div>
      )}
    </>
  );
}

function ReactorRow({ pubkey }: { readonly pubkey: string }) {
  const { data } = useAuthor(pubkey);
  const { displayName, color } = useAuthorDisplay(pubkey, data?.metadata);
  return (
    <div className="flex h-8 items-center gap-2 px-2">
      <PersonAvatar pubkey={pubkey} className="size-5" />
      <span className={cn('name truncate font-medium', color && 'tinted')} style={tintOf(color)}>
        <UserName pubkey={pubkey} name={displayName} />
      </span>
    </div>
  );
}
