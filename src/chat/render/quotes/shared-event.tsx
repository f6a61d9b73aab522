import type { Rumor } from '#src/core/contracts/events.ts';
import { EMOJI_PACK_KIND } from '#src/accounts/lists/emoji/emoji-pack.ts';
import { EmojiPackCard } from '#src/personal/emoji/packs/emoji-pack-card.tsx';
import { ThemeCard } from '#src/personal/themes/theme-card.tsx';
import { parseThemeEvent, THEME_DEFINITION_KIND } from '#src/personal/themes/theme-event.ts';

/** Emoji packs and themes have cards with a button to adopt them. */
export const isSharedEvent = (event: Rumor): boolean =>
  event.kind === EMOJI_PACK_KIND || (event.kind === THEME_DEFINITION_KIND && parseThemeEvent(event) !== undefined);

export const SharedEvent = ({ event }: { readonly event: Rumor }) => (
  <div className="my-1 h-52 sm:max-w-80">
    {event.kind === EMOJI_PACK_KIND ? <EmojiPackCard event={event} /> : <ThemeCard event={event} />}
  </div>
);
