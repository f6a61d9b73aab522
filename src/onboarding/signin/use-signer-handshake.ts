import { useState } from 'react';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { PUBLIC_WEB_ORIGIN } from '#src/core/config/web-origin.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import type { NostrconnectPhase } from './log-in.ts';
import { createNostrconnectParams, nostrconnectLink } from './nostrconnect-link.ts';
import { useLoginActions } from './use-login-actions.ts';
import { useRunSignal } from './use-run-signal.ts';

export type SignerHandshake =
  | { readonly status: 'none' }
  | { readonly status: 'running'; readonly link: string; readonly phase: NostrconnectPhase }
  | { readonly status: 'failed'; readonly message: string };

/** The signer opens this page after the user's approval. On phones, it leads back to the app. */
const returnPage = () => `${isNativePlatform() ? PUBLIC_WEB_ORIGIN : window.location.origin}/remoteloginsuccess`;

/** A login with a link that a remote signer reads from this screen. Waits until `reset` is called. */
export function useSignerHandshake(onLogin: () => void, isPhone: boolean) {
  const { nostrconnect, getRelayUrls } = useLoginActions();
  const [handshake, setHandshake] = useState<SignerHandshake>({ status: 'none' });
  const run = useRunSignal();

  const wait = async (link: string, params: Parameters<typeof nostrconnect>[0]) => {
    const signal = run.start();
    try {
      await nostrconnect(params, signal, (phase) => {
        if (!signal.aborted) setHandshake({ status: 'running', link, phase });
      });
      if (!signal.aborted) onLogin();
    } catch (error) {
      if (signal.aborted) return;
      console.error('Nostrconnect failed:', error);
      setHandshake({ status: 'failed', message: reasonOf(error) });
    }
  };

  /** Returns the link of the current handshake, or starts a new one. */
  const begin = (): string => {
    if (handshake.status === 'running') return handshake.link;
    const params = createNostrconnectParams(getRelayUrls());
    const link = nostrconnectLink(params, isPhone ? returnPage() : undefined);
    setHandshake({ status: 'running', link, phase: 'awaiting-connect' });
    void wait(link, params);
    return link;
  };
  const reset = () => {
    run.stop();
    setHandshake({ status: 'none' });
  };
  return { handshake, begin, reset };
}
