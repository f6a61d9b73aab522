'use no memo';

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import {
  composerDrafts,
  draftReady,
  listenForReturns,
  readComposerDraft,
  returnText,
  saveComposerDraft,
} from './composer-drafts.ts';

const SAVE_DELAY_MS = 300;

export type ComposerDraft = ReturnType<typeof useComposerDraft>;

/** The text of a composer, kept as a draft while it is there. `key` stays the same as long as the composer. */
export function useComposerDraft(key: string) {
  const [text, setText] = useState(() => readComposerDraft(key).content);
  const [isLoaded, setLoaded] = useState(composerDrafts.warmed);
  /** While an account is being left, its composers are still there for a moment. */
  const [writer] = useState(getActivePubkey);
  const isUnsaved = useRef(false);
  /** It stays stored until the message is: the page may close at any moment. */
  const textOnItsWay = useRef('');

  const save = useEffectEvent(() => {
    if (!isUnsaved.current) return;
    isUnsaved.current = false;
    if (getActivePubkey() === writer) saveComposerDraft(key, { content: text });
  });
  useEffect(() => {
    let isGone = false;
    registerExitReset('drafts', () => composerDrafts.reset());
    const shown = readComposerDraft(key).content;
    void draftReady(key).then(() => {
      if (isGone) return;
      setLoaded(true);
      const { content } = readComposerDraft(key);
      if (!content) setText((current) => (current === shown ? '' : current));
      if (content === textOnItsWay.current) return;
      // Letters typed before the draft was read go on where it ended.
      setText((current) => (current.startsWith(content) ? current : content + current));
    });
    const stopListening = listenForReturns(key, (returned) => setText((current) => current || returned));
    return () => {
      isGone = true;
      stopListening();
    };
  }, [key]);
  useEffect(() => {
    if (!isLoaded) return undefined;
    const stored = readComposerDraft(key).content;
    isUnsaved.current = stored !== text;
    if (text === '' && stored === textOnItsWay.current) return undefined;
    const timer = setTimeout(() => save(), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isLoaded, key, text]);
  useEffect(() => () => save(), []);

  return {
    text,
    setText,
    /** For sending. `forget` or `giveBack` follows. */
    clear() {
      if (readComposerDraft(key).content !== text) saveComposerDraft(key, { content: text });
      textOnItsWay.current = text;
      setText('');
    },
    /** The message is stored. */
    forget(sent: string) {
      if (textOnItsWay.current === sent) textOnItsWay.current = '';
      if (readComposerDraft(key).content === sent) saveComposerDraft(key, { content: '' });
    },
    /** What was sent and refused. It comes back unless something else has been written since. */
    giveBack(sent: string) {
      textOnItsWay.current = '';
      if (getActivePubkey() === writer) returnText(key, sent);
    },
  };
}
