import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { composerDrafts, readComposerDraft, saveComposerDraft } from './composer-drafts.ts';

const SAVE_DELAY_MS = 300;

/** The text of a composer, kept as a draft while it is there. `key` stays the same as long as the composer. */
export function useComposerDraft(key: string) {
  const [text, setText] = useState(() => readComposerDraft(key).content);
  const [isLoaded, setLoaded] = useState(false);
  const unsaved = useRef(false);

  const save = useEffectEvent(() => {
    if (!unsaved.current) return;
    unsaved.current = false;
    saveComposerDraft(key, text);
  });
  useEffect(() => {
    let isGone = false;
    void composerDrafts.ready().then(() => {
      if (isGone) return;
      setLoaded(true);
      setText((current) => current || readComposerDraft(key).content);
    });
    return () => {
      isGone = true;
    };
  }, [key]);
  useEffect(() => {
    if (!isLoaded) return undefined;
    unsaved.current = readComposerDraft(key).content !== text;
    const timer = setTimeout(() => save(), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isLoaded, key, text]);
  useEffect(() => () => save(), []);

  return {
    text,
    setText,
    /** After sending. */
    clear() {
      unsaved.current = false;
      composerDrafts.delete(key);
      setText('');
    },
  };
}
