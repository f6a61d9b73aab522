// Requests from the desktop shell to choose a screen or window to share.
import { getDesktopScreenCaptureAccess } from '#src/core/desktop/desktop-access.ts';
import { askDesktop, getDesktopShell, listenToDesktop } from '#src/core/desktop/desktop-shell.ts';
import type { LinuxShareAudioSources, ScreenSource } from '#src/core/desktop/types.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { getLinuxShareAudioSources } from './linux-share-audio.ts';

/** Null if the user shares nothing. */
export type AnswerPick = (sourceId: string | null) => void;

export interface PickRequest {
  readonly number: number;
  readonly sources: readonly ScreenSource[];
  /** Undefined if the sound can't be chosen. */
  readonly audio: LinuxShareAudioSources | undefined;
  readonly problem: 'no-sources' | 'mac-denied' | 'failed' | undefined;
  readonly answer: AnswerPick;
}

/**
 * Calls back with each request, and with `undefined` when it has been answered. A new request cancels the previous one.
 */
export function watchPickRequests(onRequest: (request: PickRequest | undefined) => void): Release {
  let answerLast: AnswerPick | undefined;
  let count = 0;
  const pick = async () => {
    answerLast?.(null);
    const number = ++count;
    return new Promise<string | null>((resolve) => {
      const answer: AnswerPick = (sourceId) => {
        resolve(sourceId);
        if (answerLast !== answer) return;
        answerLast = undefined;
        onRequest(undefined);
      };
      answerLast = answer;
      void findSources().then((found) => {
        if (answerLast === answer) onRequest({ ...found, number, answer });
      });
    });
  };
  const stop = listenToDesktop('onPickScreenSource', pick);
  return () => {
    stop();
    answerLast?.(null);
  };
}

async function findSources(): Promise<Omit<PickRequest, 'number' | 'answer'>> {
  const [sources, audio] = await Promise.all([askDesktop('getScreenSources', []), getLinuxShareAudioSources()]);
  if (!sources) return { sources: [], audio: undefined, problem: (await isDeniedByMac()) ? 'mac-denied' : 'failed' };
  const isAudioOffered = audio.supported || audio.reason !== null;
  return {
    sources,
    audio: isAudioOffered ? audio : undefined,
    problem: sources.length === 0 ? 'no-sources' : undefined,
  };
}

async function isDeniedByMac(): Promise<boolean> {
  const [info, access] = await Promise.all([askDesktop('getInfo', []), getDesktopScreenCaptureAccess()]);
  return info?.platform === 'darwin' && (access === 'denied' || access === 'restricted');
}

export const canOpenScreenCaptureSettings = (): boolean =>
  getDesktopShell()?.openScreenCapturePrivacySettings !== undefined;
