import { lazyModule } from '#src/core/waves.ts';
import { isNewerReplaceable } from '../own/editions.ts';
import { readList, type ListAccess, type ListReading } from '../own/read-list.ts';
import { loadMuteListCopy, saveMuteListCopy, type MuteListCopy } from './mute-list-copy.ts';
import { decryptMuteList, MUTE_LIST_KIND } from './mute-list.ts';

export const MUTE_LISTS_KEY = ['mute-list'] as const;
/** The users that an account blocks, as read from these relays. */
export const muteListKey = (pubkey = '', relays: readonly string[] = []) =>
  [...MUTE_LISTS_KEY, pubkey, relays.join(',')] as const;

const loadRefusedEdition = lazyModule('elsewhere', () => import('./keep-refused-edition.ts'));

const READ_TIMEOUT_MS = 6_000;

export interface MuteListData {
  readonly pubkeys: readonly string[];
  /** Whether every relay has answered and the whole list was readable. */
  readonly wireReady: boolean;
  /** Whether any edition of the list is known. */
  readonly configReady: boolean;
  /** The signer couldn't read the list, so users may be missing. */
  readonly isUnreadable?: boolean;
}

/**
 * The users that the account blocks. Blocked users stay blocked until a later readable list no longer contains them.
 */
export async function loadMuteList(access: ListAccess, signal?: AbortSignal): Promise<MuteListData> {
  const { pubkey, signer } = access.user;
  const reading = await readList(access, MUTE_LIST_KIND, { isShown: true, timeoutMs: READ_TIMEOUT_MS, signal });
  const { pubkeys, decryptFailed } = await decryptMuteList(reading.newest, signer);
  if (reading.refused && !decryptFailed) {
    const { keepRefusedEdition } = await loadRefusedEdition();
    await keepRefusedEdition(pubkey, reading, pubkeys);
  }
  const copy = await loadMuteListCopy(pubkey);
  const data = reconcileMuteList({ ...reading, pubkeys, isReadable: !decryptFailed }, copy);
  const isAdopted = data.pubkeys === pubkeys;
  if (isAdopted && reading.newest) void saveMuteListCopy(pubkey, pubkeys, reading.newest);
  return decryptFailed ? { ...data, isUnreadable: true } : data;
}

interface ReadMutes extends Pick<ListReading, 'newest' | 'isComplete'> {
  readonly pubkeys: readonly string[];
  readonly isReadable: boolean;
}

export function reconcileMuteList(
  { newest, isComplete, pubkeys, isReadable }: ReadMutes,
  copy: MuteListCopy,
): MuteListData {
  const everybody = () => [...new Set([...copy.pubkeys, ...pubkeys])];
  if (!isComplete || !isReadable) {
    // A relay may be gone for good. That must not keep users hidden who were unblocked on another device.
    const isLater = isReadable && newest && copy.version && isNewerReplaceable(newest, copy.version);
    return { pubkeys: isLater ? pubkeys : everybody(), wireReady: false, configReady: copy.version !== undefined };
  }
  // The device has an edition that the relays don't have yet.
  const isCopyNewer = !newest || (copy.version !== undefined && isNewerReplaceable(copy.version, newest));
  if (isCopyNewer) return { pubkeys: copy.pubkeys, wireReady: true, configReady: true };
  const mayBeNewer = !copy.version && copy.pubkeys.some((muted) => !pubkeys.includes(muted));
  if (mayBeNewer) return { pubkeys: everybody(), wireReady: false, configReady: true };
  return { pubkeys, wireReady: true, configReady: true };
}
