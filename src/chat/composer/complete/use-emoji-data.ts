import type { EmojiMartData } from '@emoji-mart/data';
import { useEffect, useState } from 'react';
import { loadEmojiData, loadedEmojiData } from './emoji-data.ts';

/** The emoji data; `undefined` until it has loaded. Loading starts when it is first needed. */
export function useEmojiData(enabled: boolean): EmojiMartData | undefined {
  const [data, setData] = useState(loadedEmojiData);
  useEffect(() => {
    if (!enabled || data) return undefined;
    let isHere = true;
    loadEmojiData().then(
      (emojis) => isHere && setData(emojis),
      () => {}, // Custom emoji are still offered.
    );
    return () => {
      isHere = false;
    };
  }, [enabled, data]);
  return data;
}
