import { useEffect, useMemo, useState } from 'react';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { useCurrentUserProfile } from '#src/core/profiles/use-author.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';
import type { MiniAppSync, WebxdcStateUpdate } from '../types.ts';
import { storedSerials } from './serials/stored-serials.ts';
import { createWebxdcSession, type WebxdcSession } from './webxdc-session.ts';

/** The API in the app's window, as implemented by the page. */
export interface WebxdcApi extends Omit<WebxdcSession, 'follow' | 'sendUpdate'> {
  readonly selfAddr: string;
  readonly selfName: string;
  readonly sendUpdateInterval: number;
  readonly sendUpdateMaxSize: number;
  /** Throws when the update is too long to be sent. */
  readonly sendUpdate: (update: WebxdcStateUpdate, description?: string) => void;
  readonly sendToChat: (message: unknown) => Promise<never>;
  readonly importFiles: (filter: unknown) => Promise<readonly File[]>;
}

/** The interval that apps must keep between two updates. */
export const SEND_INTERVAL_MS = 1_000;
/** After two layers of encryption, a message of 40 KB is the longest that relays accept. */
const MAX_UPDATE_BYTES = 32_768;

const FIXED = {
  sendUpdateInterval: SEND_INTERVAL_MS,
  sendUpdateMaxSize: MAX_UPDATE_BYTES,
  sendToChat: () => Promise.reject(new Error('sendToChat is not supported')),
  importFiles: () => Promise.resolve([]),
};

/** Returns a new object whenever the user, their name or the updates change. `appId` identifies the app's origin. */
export function useWebxdcApi(sync: MiniAppSync, appId: string): WebxdcApi {
  const { metadata, user } = useCurrentUserProfile();
  const [session] = useState(() => createWebxdcSession(sync, storedSerials(appId)));
  useEffect(() => session.follow(sync), [session, sync]);
  const selfAddr = (user && safeNpubEncode(user.pubkey)) ?? 'anonymous';
  const selfName = profileDisplayName(metadata, user?.pubkey);
  const { stateUpdates } = sync;
  // oxlint-disable-next-line react/exhaustive-deps -- whoever registers again with each object hears of all updates
  return useMemo(() => ({ ...session, ...FIXED, selfAddr, selfName }), [session, selfAddr, selfName, stateUpdates]);
}
