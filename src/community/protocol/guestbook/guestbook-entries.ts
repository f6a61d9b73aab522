import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { parseAuthorityTag } from '../authority.ts';
import { GUESTBOOK_KICK_KIND, GUESTBOOK_MEMBERSHIP_KIND, GUESTBOOK_SNAPSHOT_KIND } from '../kinds.ts';
import type { Hex64, PlainRumor } from '../types.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { admittedRumors, isCheckedKey, isValidXOnlyKey, targetOf } from './admitted-rumors.ts';
import type { GuestbookContext, GuestbookEntry, InviteAttribution } from './types.ts';

const ENTRY_KINDS = [GUESTBOOK_MEMBERSHIP_KIND, GUESTBOOK_KICK_KIND, GUESTBOOK_SNAPSHOT_KIND];
const MAX_PARTS = 4_294_967_295;

/** Calls `emit` with every valid entry and the rumor that contains it. */
export function decodeGuestbookEntries(
  rumors: readonly PlainRumor[],
  context: GuestbookContext,
  emit: (entry: GuestbookEntry, rumor: PlainRumor) => void,
): void {
  const { about } = context;
  for (const rumor of admittedRumors(rumors, ENTRY_KINDS, context)) {
    const { author, content, kind, ms, rumorId, tags } = rumor;
    if (kind === GUESTBOOK_MEMBERSHIP_KIND) {
      if ((content !== 'join' && content !== 'leave') || about?.has(author) === false) continue;
      const invite = content === 'join' ? attributionOf(tags) : undefined;
      emit({ pubkey: author, state: content, ms, rumorId, fromSnapshot: false, ...(invite && { invite }) }, rumor);
    } else if (kind === GUESTBOOK_KICK_KIND) {
      const target = targetOf(rumor);
      if (!target || about?.has(target) === false || !context.canKick(author, target, parseAuthorityTag(tags), ms))
        continue;
      emit({ pubkey: target, state: 'kick', ms, rumorId, fromSnapshot: false }, rumor);
    } else if (isSnapshotAuthority(rumor, context) && parseSnapTag(tags)) {
      for (const pubkey of parseSnapshotMembers(content)) {
        if (about?.has(pubkey) !== false) emit({ pubkey, state: 'join', ms, rumorId, fromSnapshot: true }, rumor);
      }
    }
  }
}

function attributionOf(tags: readonly string[][]): InviteAttribution | undefined {
  const [, creator, label] = tags.find(([name, ...values]) => name === 'invite' && values.length >= 2) ?? [];
  return creator === undefined ? undefined : { creator, ...(label && { label }) };
}

function isSnapshotAuthority({ author, streamPk }: PlainRumor, context: GuestbookContext): boolean {
  const { snapshotAuthorities, snapshotAuthorityOf } = context;
  if (streamPk && snapshotAuthorityOf) return snapshotAuthorityOf.get(streamPk) === author;
  return snapshotAuthorities?.has(author) ?? false;
}

/** Identifies the snapshot and the part of it that a rumor contains. */
export function parseSnapTag(
  tags: readonly (readonly string[])[],
): { readonly id: Hex64; readonly part: number; readonly count: number } | undefined {
  const [tag, second] = tags.filter(([name, ...values]) => name === 'snap' && values.length > 0);
  if (!tag || second) return undefined;
  const [, id = '', part = '', count = ''] = tag;
  const snapshotId = id.toLowerCase();
  if (!isHex64(snapshotId) || !/^\d+$/.test(part) || !/^\d+$/.test(count)) return undefined;
  const snap = { id: snapshotId, part: Number(part), count: Number(count) };
  return snap.part >= 1 && snap.part <= snap.count && snap.count <= MAX_PARTS ? snap : undefined;
}

const snapshots = new BoundedMap<string, readonly Pubkey[]>(256);

/** The members listed in a part. Invalid public keys are left out. */
export const parseSnapshotMembers = (content: string): readonly Pubkey[] =>
  snapshots.recall(content, () => listedTexts(content).filter(isValidXOnlyKey));

/**
 * The possible keys in parts that haven't been parsed yet, each once. Check them in a worker, and call
 * `noteCheckedKeys`.
 */
export function uncheckedSnapshotKeys(rumors: readonly PlainRumor[]): string[] {
  const listed = rumors.flatMap(({ content, kind }) =>
    kind === GUESTBOOK_SNAPSHOT_KIND && !snapshots.has(content) ? listedTexts(content) : [],
  );
  return [...new Set(listed)].filter((text) => isHex64(text) && !isCheckedKey(text));
}

function listedTexts(content: string): string[] {
  try {
    const members: unknown = JSON.parse(content);
    if (!Array.isArray(members)) return [];
    return members.filter((member) => typeof member === 'string').map((member) => member.toLowerCase());
  } catch {
    return []; // invalid JSON lists no one
  }
}
