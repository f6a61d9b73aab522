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

/** The longest typing that can be lost when the page closes. */
const SAVE_EVERY_MS = 500;

export type ComposerDraft = ReturnType<typeof useComposerDraft>;

/** A composer's text, which is saved as a draft. `key` must stay the same while the composer is mounted. */
export function useComposerDraft(key: string) {
  const [text, setText] = useState(() => readComposerDraft(key).content);
  /** The text that this page has last read or saved. */
  const stored = useRef(text);
  const [isLoaded, setLoaded] = useState(composerDrafts.warmed);
  /** While an account is signing out, its composers stay mounted for a moment and must not save. */
  const [writer] = useState(getActivePubkey);
  const isUnsaved = useRef(false);
  const saving = useRef<ReturnType<typeof setTimeout>>(undefined);
  /**
   * The text of a message being sent. The draft is kept until the message is stored, because the page may close at any
   * moment.
   */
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
    /** Clears a text that another tab has sent, unless the user has changed it here. */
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
      // Text that was typed before the draft had loaded is appended to it.
      setText((current) => (current.startsWith(content) ? current : content + current));
    });
    const stopListening = listenForReturns(key, (returned) =>
      setText((current) => {
        // A message that is rejected immediately is still in the text box.
        if (!current || current === returned) return returned;
        // Chats that store nothing have no other copy of the text, so it is put in front of what has been written
        // since.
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
    /** Call this when sending, and later `forget` or `giveBack`. Text that was typed after the sent part stays. */
    clear(sent = text) {
      if (stored.current !== text) saveText(text);
      textOnItsWay.current = text;
      setText((current) => (current.startsWith(sent) ? current.slice(sent.length).trimStart() : ''));
    },
    /** Call this when the message is stored. */
    forget(sent: string) {
      if (textOnItsWay.current === sent) textOnItsWay.current = '';
      if (stored.current === sent) stored.current = '';
      forgetSentText(key, sent);
    },
    /** Restores a text that couldn't be sent, unless another one has been written since. */
    giveBack(sent: string) {
      textOnItsWay.current = '';
      if (getActivePubkey() === writer) returnText(key, sent);
    },
  };
}
