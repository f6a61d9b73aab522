'use no memo';

import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import {
  composerDrafts,
  draftReady,
  forgetSentText,
  isPassing,
  listenForReturns,
  readComposerDraft,
  resetComposerDrafts,
  returnText,
  saveComposerDraft,
} from './composer-drafts.ts';

/** However steadily somebody types, no more than this is lost with the page. */
const SAVE_EVERY_MS = 500;

export type ComposerDraft = ReturnType<typeof useComposerDraft>;

/** The text of a composer, kept as a draft while it is there. `key` stays the same as long as the composer. */
export function useComposerDraft(key: string) {
  const [text, setText] = useState(() => readComposerDraft(key).content);
  /** As this page has read or saved it last. */
  const stored = useRef(text);
  const [isLoaded, setLoaded] = useState(composerDrafts.warmed);
  /** While an account is being left, its composers are still there for a moment. */
  const [writer] = useState(getActivePubkey);
  const isUnsaved = useRef(false);
  const saving = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** It stays stored until the message is: the page may close at any moment. */
  const textOnItsWay = useRef('');

  const saveText = (content: string) => {
    stored.current = content;
    saveComposerDraft(key, { content });
  };
  const save = useEffectEvent(() => {
    if (!isUnsaved.current) return;
    isUnsaved.current = false;
    if (getActivePubkey() === writer) saveText(text);
  });
  const saveMeanwhile = useEffectEvent(() => {
    clearTimeout(saving.current);
    saving.current = undefined;
    if (text || stored.current !== textOnItsWay.current) save();
  });
  useEffect(() => {
    let isGone = false;
    registerExitReset('drafts', resetComposerDrafts);
    /** What another tab has sent goes, unless somebody has written on here. */
    const followOtherTabs = () => {
      const before = stored.current;
      const { content } = readComposerDraft(key);
      if (content === before || getActivePubkey() !== writer) return;
      stored.current = content;
      setText((current) => (current === before ? content : current));
    };
    let stopFollowing = () => {};
    void draftReady(key).then(() => {
      if (isGone) return;
      setLoaded(true);
      const before = stored.current;
      const { content } = readComposerDraft(key);
      if (!content) setText((current) => (current === before ? '' : current));
      stored.current = content;
      stopFollowing = composerDrafts.subscribe(followOtherTabs);
      if (content === textOnItsWay.current) return;
      // Letters typed before the draft was read go on where it ended.
      setText((current) => (current.startsWith(content) ? current : content + current));
    });
    const stopListening = listenForReturns(key, (returned) =>
      setText((current) => {
        // What was refused immediately is still in the text box.
        if (!current || current === returned) return returned;
        // Of what passes no other copy is left, so it comes back before what has been written since.
        return isPassing(key) ? `${returned}\n${current}` : current;
      }),
    );
    return () => {
      isGone = true;
      stopFollowing();
      stopListening();
    };
  }, [key, writer]);
  useEffect(() => {
    if (!isLoaded) return;
    isUnsaved.current = stored.current !== text;
    if (isUnsaved.current) saving.current ??= setTimeout(() => saveMeanwhile(), SAVE_EVERY_MS);
  }, [isLoaded, key, text]);
  useEffect(() => {
    const onVisibility = () => saveMeanwhile();
    document.addEventListener('visibilitychange', onVisibility);
    return () => {
      document.removeEventListener('visibilitychange', onVisibility);
      save();
    };
  }, []);

  return {
    text,
    setText,
    /** For sending. `forget` or `giveBack` follows. What was typed behind it since then stays. */
    clear(sent = text) {
      if (stored.current !== text) saveText(text);
      textOnItsWay.current = text;
      setText((current) => (current.startsWith(sent) ? current.slice(sent.length).trimStart() : ''));
    },
    /** The message is stored. */
    forget(sent: string) {
      if (textOnItsWay.current === sent) textOnItsWay.current = '';
      if (stored.current === sent) stored.current = '';
      forgetSentText(key, sent);
    },
    /** What was sent and refused. It comes back unless something else has been written since. */
    giveBack(sent: string) {
      textOnItsWay.current = '';
      if (getActivePubkey() === writer) returnText(key, sent);
    },
  };
}
