// Communities of any size. Each visitor's app opens one of them instead of the main community. The app's own code
// writes all events, dated over two months.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Page } from 'playwright-core';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { deviceMs, nowMs, nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { rewrapPlainSeal, wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { sealPrivateChannelMetadata } from '#src/community/protocol/editions/seal-private-channel.ts';
import { buildJoinRumor, buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import {
  editionBindingKey,
  everyoneEntityId,
  grantEntityId,
  overwriteEntityId,
} from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32, randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey, deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import { EDITION, ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { DEFAULT_EVERYONE_PERMISSIONS, PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import { serializeEveryone, serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import type { ChannelKey, Community } from '#src/community/protocol/types.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { signCommunityListFragments } from '#src/community/sync/list/publish-fragments.ts';
import { DATED_ALIKE } from '#src/community/sync/rekey/carry-editions.ts';
import { withNewChannelKey, withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import './fast-signatures.ts';
import { type MemberName, memberNamed } from '../network/seed-members.ts';
import { openChat, openDevice } from './chat.ts';
import { QuietTab } from './quiet-tab.ts';

export interface TownSize {
  /**
   * The owner and the reader join in addition to these, so a size of 998 gives 1,000 entries in
   * the guestbook.
   */
  readonly members: number;
  /**
   * The first channel is public and holds most of the conversation. Private ones follow directly
   * after it.
   */
  readonly channels: number;
  /** How many times all keys have been replaced. */
  readonly changes: number;
}

interface Inhabitant {
  readonly pubkey: Pubkey;
  readonly signer: SecretKeySigner;
}

const DAY_MS = 86_400_000;
const FOUNDED_AGO_MS = 60 * DAY_MS;
/**
 * The share of all channels, cut to a whole number: 25 channels give 2 private ones, and fewer
 * than 10 give none.
 */
const PRIVATE_SHARE = 0.1;
const ROLES = 20;
/** One member in this many has a role. */
const ROLE_SHARE = 10;
/**
 * Only the main channel gets this many. The other public channels get `MESSAGES_ELSEWHERE` each.
 */
const MESSAGES = 120;
const MESSAGES_ELSEWHERE = 3;
/** Many relays accept at most five events per second. */
const PART_MS = 200;

/** `owner` has created the community, and `reader` is a member without permissions. */
export async function foundTown(size: TownSize, owner: MemberName, reader: MemberName): Promise<Town> {
  const { relays } = (await openChat()).network;
  const town = new Town(
    size,
    memberNamed(owner).secretKey,
    relays.map(({ url }) => url),
  );
  // The town writes its whole history before the relays get any of it, and then each relay gets
  // the same events.
  const events = await town.build(memberNamed(reader).secretKey);
  for (const relay of relays) relay.add(...events);
  return town;
}

/**
 * Without an argument, this makes a stranger with a random key. The owner and the reader pass
 * their seeded keys, so that the test can sign in as them.
 */
function inhabitant(secretKey: Uint8Array = randomKey32()): Inhabitant {
  return { pubkey: publicKeyOf(secretKey), signer: new SecretKeySigner(secretKey) };
}

/**
 * Runs `action` while the app's clock is set to `ms`, so that code that reads the clock itself
 * dates its events in the past. The offset is shared by the whole process, so calls must not
 * overlap: the first to end would reset the clock for the other.
 */
async function at<Result>(ms: number, action: () => Promise<Result>): Promise<Result> {
  setClockOffset(ms - deviceMs());
  try {
    // Without `await`, `finally` would reset the clock as soon as the action had returned its
    // promise, before its later steps ran.
    return await action();
  } finally {
    resetClockOffset();
  }
}

export class Town {
  readonly #size: TownSize;
  readonly #owner: Inhabitant;
  readonly #members: readonly Inhabitant[];
  readonly #channelIds: readonly Uint8Array[];
  readonly #roleIds = Array.from({ length: ROLES }, randomKey32);
  readonly #foundedMs = nowMs() - FOUNDED_AGO_MS;
  /**
   * How many members `happening` has given a role. It makes each call choose another member.
   */
  #granted = 0;
  #left = 0;
  /** The community with the keys of each period, oldest first. */
  readonly #ages: Community[];

  constructor(size: TownSize, ownerKey: Uint8Array, relays: readonly string[]) {
    this.#size = size;
    this.#owner = inhabitant(ownerKey);
    this.#members = Array.from({ length: size.members }, () => inhabitant());
    this.#channelIds = Array.from({ length: size.channels }, randomKey32);
    // Each key holds the same array object as `#channelIds`, not a copy. The lookups in
    // `#writeEditions` and `#writeConversations` depend on this, because maps and sets compare
    // arrays by identity.
    const privateChannels = this.#channelIds
      .slice(1, 1 + size.channels * PRIVATE_SHARE)
      .map((id): ChannelKey => ({ id, key: randomKey32(), epoch: 0n, name: '', priors: [] }));
    const { community } = freshCommunity(`Town of ${size.members}`, this.#owner.pubkey, relays);
    this.#ages = [{ ...community, privateChannels }];
    // The order matters, because each period is derived from the one before it, which must already
    // be in `#ages`.
    for (let age = 1; age <= size.changes; age++) this.#ages.push(this.#foundedAnew(age));
  }

  get community(): Community {
    return this.#ages.at(-1)!;
  }

  get mainChannelId(): ChannelId {
    return bytesToHex(this.#channelIds[0]!) as ChannelId;
  }

  /**
   * When the keys of a period come into use. Period 0 starts with the founding and the last one a
   * day before the town was made, with equal steps between. With two changes, the periods start on
   * days 0, 29.5 and 59. `Math.max` avoids 0 / 0 for a town whose keys never changed.
   */
  #startMs(age: number): number {
    return this.#foundedMs + (age * (FOUNDED_AGO_MS - DAY_MS)) / Math.max(1, this.#size.changes);
  }

  /**
   * Replaces the root, the control root and the key of each private channel, all with the number
   * of the period as their epoch. It only computes the new keys. The events that carry the
   * community over to them are written by `#writeEditions` and `#writeGuestbook`.
   */
  #foundedAnew(age: number): Community {
    const before = this.#ages[age - 1]!;
    const controlRoot = randomKey32();
    const controlPk = deriveControlSignerKey(controlRoot, before.id, age).pk;
    const startSecs = Math.floor(this.#startMs(age) / 1000);
    const root = { epoch: BigInt(age), key: randomKey32(), controlRoot, controlPk, refounder: this.#owner.pubkey };
    const renewed = before.privateChannels.map((channel) =>
      withNewChannelKey(channel, { epoch: BigInt(age), key: randomKey32() }, startSecs),
    );
    // The renewed channels must come after the spread, or the channels in the result of
    // `withNewRoot` would replace them.
    return { ...withNewRoot(before, root, startSecs), privateChannels: renewed };
  }

  /**
   * The parts are awaited one after the other, not in parallel, because most of them shift the
   * shared clock through `at`.
   */
  async build(readerKey: Uint8Array): Promise<NostrEvent[]> {
    const reader = inhabitant(readerKey);
    // The reader's own list must not contain what only the owner may hold, so the control root is
    // taken out here and the keys of private channels are left out below.
    const { controlRoot: _, ...readable } = this.community;
    return [
      ...(await this.#writeEditions()),
      ...(await this.#writeGuestbook(reader)),
      ...(await this.#writeConversations()),
      ...(await this.#writeList(this.#owner, this.community)),
      ...(await this.#writeList(reader, { ...readable, privateChannels: [] })),
    ];
  }

  /**
   * Writes the state of the community once with the first keys, and then repeats it for each later
   * period. The repetition reuses the owner's seals and only wraps them anew, so nothing has to be
   * signed by the owner again.
   */
  async #writeEditions(): Promise<NostrEvent[]> {
    const [first, ...later] = this.#ages as [Community, ...Community[]];
    const events: NostrEvent[] = [];
    const write = async (vsk: string, entityId: Uint8Array, content: string) => {
      // Groups of `DATED_ALIKE` events share one second, and each group is dated one second after
      // the group before it.
      const ms = this.#foundedMs + Math.floor(events.length / DATED_ALIKE) * 1_000;
      events.push(await at(ms, () => this.#edition(first, vsk, entityId, content)));
    };
    const { id, name, relays } = first;
    await write(EDITION.metadata, id, JSON.stringify({ name, relays }));
    await write(EDITION.role, everyoneEntityId(id), serializeEveryone(DEFAULT_EVERYONE_PERMISSIONS));
    let rank = '';
    for (const [index, roleId] of this.#roleIds.entries()) {
      // Each rank is derived from the previous one. The empty string means that there is none yet,
      // and is passed on as `undefined`.
      rank = rankKeyBetween(rank || undefined) ?? '';
      const role = { roleId: bytesToHex(roleId), name: `Crew ${index}`, rank, permissions: 0n, color: 0 };
      await write(EDITION.role, roleId, serializeRoleV2(role));
    }
    for (const [index, { pubkey }] of this.#members.entries()) {
      // Members 0, 10, 20 and so on get a role. They take the roles in turn, so member 10 gets
      // role 1, and member 200 gets role 0 again. `happening` later picks from the members skipped
      // here.
      if (index % ROLE_SHARE > 0) continue;
      const roleIds = [bytesToHex(this.#roleIds[(index / ROLE_SHARE) % ROLES]!)];
      await write(EDITION.grant, grantEntityId(id, parseHex32(pubkey)), serializeGrant({ member: pubkey, roleIds }));
    }
    // Finds a channel's key by the identity of its id array, so the ids must be the very objects
    // from `#channelIds`.
    const keys = new Map(first.privateChannels.map((channel) => [channel.id, channel]));
    let position: string | undefined;
    for (const [index, channelId] of this.#channelIds.entries()) {
      position = rankKeyBetween(position);
      const key = keys.get(channelId);
      const metadata = { name: `channel ${index}`, private: key !== undefined, position };
      const sealed =
        key &&
        sealPrivateChannelMetadata(metadata, key.key, key.id, key.epoch, undefined, { creator: this.#owner.pubkey });
      // The metadata of a private channel is encrypted with the channel's key, while that of a
      // public one is plain JSON.
      await write(EDITION.channel, channelId, sealed ?? JSON.stringify(metadata));
      if (!key) continue;
      // The first role may view each private channel. The roles have no permissions of their own,
      // so this overwrite is what sets it apart.
      const target = { kind: 'role', id: bytesToHex(this.#roleIds[0]!) } as const;
      const overwrite = { scope: bytesToHex(channelId), target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n };
      await write(EDITION.overwrite, overwriteEntityId(id, overwrite), serializeOverwrite(overwrite));
    }
    // Must be taken before the loop adds events, because these wraps open with the first period's
    // key and later ones don't.
    const seals = events.map((event) => openStreamWrap(event, currentControlStreamKey(first)).seal);
    // `later` leaves out period 0, so its index 0 is period 1.
    for (const [index, community] of later.entries()) {
      const streamKey = controlWriteKey(community);
      const startSecs = Math.floor(this.#startMs(index + 1) / 1000);
      for (const [place, seal] of seals.entries()) {
        // Here the dates run backwards: the first group has the second in which the period starts,
        // and each further group is one second older. No copy is dated after the start of its
        // period.
        events.push(await rewrapPlainSeal(seal, streamKey, startSecs - Math.floor(place / DATED_ALIKE)));
      }
    }
    return events;
  }

  /**
   * Each edition is version 1, so it must be the first for its entity. The date comes from the
   * app's clock, so a caller that wants a past date has to wrap the call in `at`.
   */
  #edition(community: Community, vsk: string, entityId: Uint8Array, content: string): Promise<NostrEvent> {
    const binding = editionBindingKey(community.id);
    const fields = { vsk, entityId, content, binding, actorPubkey: this.#owner.pubkey, version: 1 };
    const rumor = buildControlEditionRumor({ ...fields, createdAtSecs: nowSeconds() });
    return wrapControlEdition(rumor, controlWriteKey(community), this.#owner.signer);
  }

  async #writeGuestbook(reader: Inhabitant): Promise<NostrEvent[]> {
    const [first, ...later] = this.#ages as [Community, ...Community[]];
    const everybody = [this.#owner, reader, ...this.#members];
    const events: NostrEvent[] = [];
    // All joins fall within the first day. With 1,000 people, one joins every 86.4 seconds,
    // beginning with the owner and the reader.
    const intervalMs = DAY_MS / everybody.length;
    for (const [index, { pubkey, signer }] of everybody.entries()) {
      const ms = Math.floor(this.#foundedMs + index * intervalMs);
      const join = buildJoinRumor(pubkey, ms);
      events.push(await at(ms, () => wrapGuestbookRumor(join, currentGuestbookStreamKey(first), signer)));
    }
    const pubkeys = everybody.map(({ pubkey }) => pubkey);
    for (const [index, community] of later.entries()) {
      const ms = Math.floor(this.#startMs(index + 1));
      // After a change of keys, the members don't join again. Instead, the owner signs a list of
      // everybody, split into parts that share one random id and one date.
      const parts = buildSnapshotRumors(this.#owner.pubkey, pubkeys, bytesToHex(randomKey32()), ms);
      for (const [place, rumor] of parts.entries()) {
        // Only the wrapping of each part is delayed, so that the parts are dated as if sent one by
        // one.
        const sentMs = ms + place * PART_MS;
        const streamKey = currentGuestbookStreamKey(community);
        events.push(await at(sentMs, () => wrapGuestbookRumor(rumor, streamKey, this.#owner.signer)));
      }
    }
    return events;
  }

  async #writeConversations(): Promise<NostrEvent[]> {
    const events: NostrEvent[] = [];
    // These ids must be the same array objects as in `#channelIds`, even after all changes of
    // keys. Private channels stay without messages.
    const privateIds = new Set(this.community.privateChannels.map(({ id }) => id));
    for (const [channel, id] of this.#channelIds.entries()) {
      if (privateIds.has(id)) continue;
      const count = channel === 0 ? MESSAGES : MESSAGES_ELSEWHERE;
      for (let index = 1; index <= count; index++) {
        // Spreads the messages evenly and leaves both ends free: three messages are dated 15, 30
        // and 45 days after the founding.
        const ms = Math.floor(this.#foundedMs + (index * FOUNDED_AGO_MS) / (count + 1));
        // The factor 7 moves the author on by seven members with each message, and adding the
        // channel's number makes the channels start with different members. `#message` wraps the
        // result around the list.
        events.push(await this.#message(id, `message ${index} of channel ${channel}`, index * 7 + channel, ms));
      }
    }
    return events;
  }

  async #message(channelId: Uint8Array, content: string, by: number, ms: number): Promise<NostrEvent> {
    // A message is encrypted with the keys that were in use at its date. With two changes,
    // messages of days 15, 30 and 45 belong to periods 0, 1 and 1. `ms` must not be before the
    // founding, because no period would match.
    const age = this.#ages.findLastIndex((_, index) => this.#startMs(index) <= ms);
    const { root, rootEpoch } = this.#ages[age]!;
    const stream = deriveChannelStreamKey(root, channelId, rootEpoch);
    const { pubkey, signer } = this.#members[by % this.#members.length]!;
    const tags = channelBindingTags(bytesToHex(channelId) as ChannelId, rootEpoch);
    const rumor = buildStreamRumor({ kind: CHAT_MESSAGE_KIND, content, tags, pubkey, ms });
    // A function, so that sealing starts only inside `at` and sees the shifted clock, as the wrap
    // does.
    const seal = () => sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, signer);
    return at(ms, async () => wrapStreamSeal(await seal(), stream, nowSeconds()));
  }

  /**
   * Writes the list of communities that a person's app loads after signing in. It has this town as
   * its only entry, and the current keys also serve as those the person joined with.
   */
  #writeList({ pubkey, signer }: Inhabitant, community: Community): Promise<NostrEvent[]> {
    const current = joinMaterialFromCommunity(community, { relays: community.relays });
    const entry = { community_id: community.idHex, seed: current, current, added_at: this.#foundedMs };
    return signCommunityListFragments({ method: 'nsec', pubkey, signer }, { entries: [entry], tombstones: [] });
  }

  /** A new event, dated now. */
  async happening(kind: 'join' | 'role' | 'message'): Promise<NostrEvent> {
    const { community } = this;
    if (kind === 'message') {
      // The random part makes each text different from all earlier ones.
      return this.#message(this.#channelIds[0]!, `now ${bytesToHex(randomKey32()).slice(0, 20)}`, 3, nowMs());
    }
    if (kind === 'join') {
      // The newcomer isn't added to `#members`, so later events never come from them.
      const { pubkey, signer } = inhabitant();
      return wrapGuestbookRumor(buildJoinRumor(pubkey, nowMs()), currentGuestbookStreamKey(community), signer);
    }
    // Only members without a role qualify, because the grant is written as version 1. Of 100
    // members, 90 do, and a call after the last of them throws.
    const { pubkey: member } = this.#members.filter((_, index) => index % ROLE_SHARE > 0)[this.#granted++]!;
    const grant = serializeGrant({ member, roleIds: [bytesToHex(this.#roleIds[1]!)] });
    return this.#edition(community, EDITION.grant, grantEntityId(community.id, parseHex32(member)), grant);
  }

  /** A member who can be banned. */
  leaver(): Pubkey {
    // Goes backwards from the last member, one further with each call, and throws when nobody is
    // left.
    return this.#members.at(-1 - this.#left++)!.pubkey;
  }

  /** A new device whose app opens this community. */
  async openDevice(): Promise<Page> {
    const page = await openDevice();
    const { info } = (await openChat()).network;
    // The settings still come from the app's server. Only the ids in them are replaced, so the
    // rest stays as in the main community.
    await page.route('**/env.js', async (route) => {
      const response = await route.fetch();
      await route.fulfill({ response, body: this.#settingsFrom(await response.text(), info) });
    });
    return page;
  }

  /** The same without the test driver. */
  async openQuietTab(): Promise<QuietTab> {
    const { browser, network } = await openChat();
    const tab = await QuietTab.open(browser);
    await tab.changeScript('*/env.js', (text) => this.#settingsFrom(text, network.info));
    return tab;
  }

  /**
   * Replaces the ids wherever they occur as text. If the settings don't contain them, the text
   * stays as it is and the app opens the main community.
   */
  #settingsFrom(text: string, main: { readonly communityId: string; readonly mainChannelId: string }): string {
    return text.replaceAll(main.communityId, this.community.idHex).replaceAll(main.mainChannelId, this.mainChannelId);
  }
}
