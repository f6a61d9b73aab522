import type { EncryptedImageRef } from '#src/core/contracts/media.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { parseTopicMeta } from '#src/community/protocol/rules/topic-metadata.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';

interface TopicIconProps {
  readonly name: string;
  readonly icon: EncryptedImageRef | undefined;
  readonly className?: string;
}

/** The topic's picture, or the first letter of its name. */
export function TopicIcon({ className = 'size-10', icon, name }: TopicIconProps) {
  const src = useDecryptedImage(icon);
  const { locale } = useAppIntl();
  const letter = Array.from(name.trim())[0]?.toLocaleUpperCase(locale) ?? '#';
  return (
    <span
      aria-hidden
      className={cn(
        'grid flex-none place-items-center overflow-hidden rounded-sm bg-secondary font-semibold',
        className,
      )}
    >
      {src ? <img src={src} alt="" className="size-full object-cover" /> : letter}
    </span>
  );
}

export interface TopicGlyphProps {
  readonly channel: CommunityChannel;
  readonly className: string;
}

/** The icon in the channel's header: the topic's picture, or the symbol for its type. */
export function TopicGlyph({ channel, className }: TopicGlyphProps) {
  const { icon } = parseTopicMeta(channel);
  if (icon) return <TopicIcon name={channel.name} icon={icon} className={className} />;
  return <ChannelGlyph isPrivate={channel.isPrivate} view={channel.view} className={className} />;
}
