import type { EmojiMartData } from '@emoji-mart/data';

let loading: Promise<EmojiMartData> | undefined;
let loaded: EmojiMartData | undefined;

/** Loads the names of all emoji on demand, because they are too large for the initial script. */
export function loadEmojiData(): Promise<EmojiMartData> {
  loading ??= import('@emoji-mart/data').then(
    (module) => (loaded = module.default as EmojiMartData),
    (error: unknown) => {
      // The next colon triggers another attempt.
      loading = undefined;
      throw error;
    },
  );
  return loading;
}

export const loadedEmojiData = (): EmojiMartData | undefined => loaded;

/** The emoji of a shortcode, which may be an older alias. */
export function lookupNativeEmoji(shortcode: string): string | undefined {
  const id = shortcode.toLowerCase();
  if (!loaded) return undefined;
  const { emojis, aliases } = loaded;
  const emoji = ownValue(emojis, id) ?? ownValue(emojis, ownValue(aliases, id) ?? '');
  return emoji?.skins[0]?.native;
}

const ownValue = <Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined =>
  Object.hasOwn(record, key) ? record[key] : undefined;
