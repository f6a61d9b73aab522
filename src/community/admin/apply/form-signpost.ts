// A signpost names the community's current form. The form itself is signed with a key that all staff have had,
// including those who were removed since. So the owner's account publishes which form counts. This reveals the owner's
// identity.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { parsePubkey, type Pubkey, type RelayUrl } from '#src/core/contracts/ids.ts';
import { publishToEachRelay } from '#src/core/publish/deliver-event.ts';
import { queryRelaySet, type ReadingPool, type RelaySetQueryOptions } from '#src/core/relay/relay-set-query.ts';
import { verifyEvent } from '#src/core/relay/verify-events.ts';
import { parseJsonObject } from '#src/core/shapes.ts';
import { verifyCommunityId } from '#src/community/protocol/keys/entity-ids.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { PAGE_WRAPS, walkPlanePages } from '#src/community/sync/control/planes/walk-plane-pages.ts';
import { NO_ANSWER } from '#src/community/sync/mail/read-mail.ts';
import { APPLY_KIND, APPLY_TIMEOUT_MS, FORM_ID } from './apply-form.ts';

export interface FormSignpost {
  readonly owner: Pubkey;
  /** The key that signs the form and decrypts the answers. */
  readonly form: Pubkey;
  /** Earlier keys of the form. */
  readonly formerForms: readonly Pubkey[];
  readonly relays: readonly RelayUrl[];
  readonly createdAt: number;
}

const MAX_FORMER = 16;
/** Once a relay has returned a signpost, the others have this long to return a newer one. */
const GRACE_MS = 700;

export const signpostId = (communityId: string): string => `${FORM_ID}:${communityId}`;

/**
 * Anyone can publish under this identifier. Only the owner's key together with the salt results in the community's id.
 */
function readSignpost(event: NostrEvent, communityId: string): FormSignpost | undefined {
  const { form, former, relays, salt } = parseJsonObject(event.content) ?? {};
  const isNamed = event.tags.some(([name, value]) => name === 'd' && value === signpostId(communityId));
  if (event.kind !== APPLY_KIND || !isNamed || typeof salt !== 'string') return undefined;
  if (!verifyCommunityId(communityId, event.pubkey, salt) || !verifyEvent(event)) return undefined;
  const [pubkey] = pubkeysIn([form]);
  if (!pubkey) return undefined;
  return {
    owner: event.pubkey as Pubkey,
    form: pubkey,
    formerForms: pubkeysIn(former).slice(0, MAX_FORMER),
    relays: normalizeRelayList(textsIn(relays)),
    createdAt: event.created_at,
  };
}

const textsIn = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((text): text is string => typeof text === 'string') : [];
const pubkeysIn = (value: unknown): Pubkey[] => textsIn(value).flatMap((text) => parsePubkey(text) ?? []);

/**
 * The latest signposts that this page has read, so that an older form doesn't count again if a relay loses the newer
 * one.
 */
const known = new Map<string, FormSignpost>();

/** The owner's latest signpost; `undefined` if there is none. Rejects if no relay has returned all it has. */
export async function findSignpost(
  pool: ReadingPool,
  communityId: string,
  relays: readonly string[],
  signal?: AbortSignal,
  timeoutMs?: number,
): Promise<FormSignpost | undefined> {
  const first = known.get(communityId) ?? (await searchPastJunk(pool, communityId, relays, signal, timeoutMs));
  if (!first) return undefined;
  // Now that the owner is known, events by others can be filtered out.
  const options = { timeoutMs, graceMs: GRACE_MS };
  const latest = await readOwners(pool, communityId, first.owner, relays, signal, options).catch(() => undefined);
  const newest = latest && latest.createdAt > first.createdAt ? latest : first;
  known.set(communityId, newest);
  return newest;
}

/** Rejects if no relay answered. */
async function readOwners(
  pool: ReadingPool,
  communityId: string,
  owner: Pubkey,
  relays: readonly string[],
  signal?: AbortSignal,
  { timeoutMs = APPLY_TIMEOUT_MS, ...options }: RelaySetQueryOptions = {},
): Promise<FormSignpost | undefined> {
  const filter = { kinds: [APPLY_KIND], authors: [owner], '#d': [signpostId(communityId)], limit: 4 };
  const { answered, events } = await queryRelaySet(pool, relays, [filter], signal, { ...options, timeoutMs });
  if (answered.length === 0) throw new Error(NO_ANSWER);
  return events
    .flatMap((event) => readSignpost(event, communityId) ?? [])
    .toSorted((a, b) => b.createdAt - a.createdAt)[0];
}

async function searchPastJunk(
  pool: ReadingPool,
  communityId: string,
  relays: readonly string[],
  signal?: AbortSignal,
  timeoutMs?: number,
): Promise<FormSignpost | undefined> {
  const controller = new AbortController();
  const searched = AbortSignal.any([controller.signal, ...(signal ? [signal] : [])]);
  const searches = normalizeRelayList(relays).map((url) => searchRelay(pool, url, communityId, searched, timeoutMs));
  try {
    return await Promise.any(searches.map(async (search) => (await search) ?? Promise.reject(new Error('not here'))));
  } catch {
    const outcomes = await Promise.allSettled(searches);
    if (outcomes.some(({ status }) => status === 'fulfilled')) return undefined;
    throw new Error(NO_ANSWER);
  } finally {
    controller.abort();
  }
}

async function searchRelay(
  pool: ReadingPool,
  url: RelayUrl,
  communityId: string,
  signal: AbortSignal,
  timeoutMs = APPLY_TIMEOUT_MS,
): Promise<FormSignpost | undefined> {
  const relay = pool.relay(url);
  const filter = { kinds: [APPLY_KIND], '#d': [signpostId(communityId)], limit: PAGE_WRAPS };
  const firstPage = await relay.queryStrict([filter], { signal, timeoutMs });
  let found: FormSignpost | undefined;
  const onPage = async (events: readonly NostrEvent[]) => {
    signal.throwIfAborted();
    [found] = events.flatMap((event) => readSignpost(event, communityId) ?? []);
    if (found) throw new Error('found');
    return true;
  };
  const isExhaustive = firstPage.length >= PAGE_WRAPS;
  await walkPlanePages({ relay, url, filter, firstPage, isExhaustive, onPage }).catch((error: unknown) => {
    if (!found) throw error;
  });
  return found;
}

interface Signposting {
  /** All keys with which staff have signed forms, the current one first. */
  readonly forms: readonly Pubkey[];
  readonly relays: readonly string[];
  /** Error message for when no relay accepts the signpost. */
  readonly failure: string;
}

/** Publishes the signpost, as the owner. Does nothing if it is up to date or if this device is behind others. */
export async function putUpSignpost(
  pool: ReadingPool,
  { idHex, ownerSalt }: Pick<Community, 'idHex' | 'ownerSalt'>,
  { pubkey, signer }: SignedInUser,
  { failure, forms: [form, ...former], relays }: Signposting,
): Promise<void> {
  const latest = await readOwners(pool, idHex, pubkey, relays);
  if (!form || latest?.form === form || latest?.formerForms.includes(form)) return;
  const content = { salt: bytesToHex(ownerSalt), form, former: former.slice(0, MAX_FORMER), relays };
  const event = await signer.signEvent({
    kind: APPLY_KIND,
    content: JSON.stringify(content),
    tags: [['d', signpostId(idHex)]],
    created_at: Math.max(nowSeconds(), (latest?.createdAt ?? 0) + 1),
  });
  await publishToEachRelay(pool, relays, event, failure);
}
