import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { TYPING_AVATARS_MAX } from './typing-rules.ts';
import { PersonAvatar } from '../timeline/message/person-avatar.tsx';

const SOMEONE = { id: 'typingIndicator.someoneTyping', defaultMessage: 'Someone is typing' };

/** Avatars of the people who are typing, with an animation. */
export function Typers({ pubkeys }: { readonly pubkeys: readonly string[] }) {
  const { formatMessage } = useAppIntl();
  const others = pubkeys.length - TYPING_AVATARS_MAX;
  return (
    <div role="status" aria-label={formatMessage(SOMEONE)} className="flex h-full items-center gap-2">
      <span className="flex *:ring-2 *:ring-(--ground) *:not-first:-ms-1.25">
        {pubkeys.slice(0, TYPING_AVATARS_MAX).map((pubkey) => (
          <PersonAvatar key={pubkey} pubkey={pubkey} withName className="size-5" />
        ))}
        {others > 0 && (
          <span className="num grid h-5 min-w-5 place-items-center rounded-full bg-muted px-1 text-2xs font-semibold">
            +{others}
          </span>
        )}
      </span>
      <span aria-hidden className="flex gap-0.75">
        {[0, 160, 320].map((delayMs) => (
          <i
            key={delayMs}
            className="size-1.25 animate-[ostrel-pulse_1s_infinite] rounded-full bg-muted-foreground"
            style={{ animationDelay: `${delayMs}ms` }}
          />
        ))}
      </span>
    </div>
  );
}
