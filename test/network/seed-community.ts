// The community of the local network, made with the program's own protocol code: roles, categories, channels, some days
// of conversation, and the lists by which its members find it on a new device.
import { bytesToHex } from '@noble/hashes/utils.js';
import { getPublicKey } from 'nostr-tools/pure';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { deviceMs, nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { applyFormNaddr, buildApplyFormEvent, deriveApplyFormKey } from '#src/community/admin/apply/apply-form.ts';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { sealPrivateChannelMetadata } from '#src/community/protocol/editions/seal-private-channel.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { buildInviteBundleEvent } from '#src/community/protocol/invites/bundle-events.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { INVITE_TOKEN_BYTES } from '#src/community/protocol/invites/invite-secrets.ts';
import {
  editionBindingKey,
  everyoneEntityId,
  grantEntityId,
  inviteLinksEntityId,
} from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { EDITION, ENCRYPTED_SEAL_KIND, CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { overwriteEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import {
  DEFAULT_EVERYONE_PERMISSIONS,
  MANAGER_PERMISSIONS,
  PERMISSIONS,
} from '#src/community/protocol/roster/permissions.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import { serializeEveryone, serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import type {
  ChannelKey,
  ChannelSendInput,
  Community,
  PermissionOverwrite,
  StreamKey,
} from '#src/community/protocol/types.ts';
import { communityOver } from '#src/community/sync/channels/fresh-community.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { signCommunityListFragments } from '#src/community/sync/list/publish-fragments.ts';
import { pollOf, voteIn } from '#src/community/sync/send/channel-writes.ts';
import { buildChannelRumor } from '#src/community/sync/send/build-channel-rumor.ts';
import type { MediaServer } from './media-server.ts';
import { seedCards } from './seed-cards.ts';
import { CHANNELS, ORGANISERS, PRIVATE_CHANNEL, type Line, type SeedChannel } from './seed-conversation.ts';
import { fixedBytes, type Member, memberNamed, MEMBERS } from './seed-members.ts';

export interface SeedInput {
  readonly media: MediaServer;
  readonly relays: readonly string[];
  readonly site: string;
  readonly nowMs: number;
  /** Pictures that texts name by a shortcode. */
  readonly emojis: ReadonlyMap<string, string>;
}

export interface SeededCommunity {
  readonly communityId: string;
  readonly mainChannelId: string;
  readonly inviteUrl: string;
  /** Its address. */
  readonly applicationForm: string;
  readonly events: readonly NostrEvent[];
}

const NAME = 'Ostrel';
const DESCRIPTION = 'A rooftop, some antennas and the people who keep both standing.';
const DAY_MS = 86_400_000;
const FOUNDED_DAYS_AGO = 30;
const OWNER = memberNamed('owner');
const CONTROL_ROOT = fixedBytes('control root');
const APPLY_KEY = deriveApplyFormKey(CONTROL_ROOT);
const INVITE = { signerSecret: fixedBytes('invite link'), token: fixedBytes('invite').slice(0, INVITE_TOKEN_BYTES) };

const signerOf = (member: Member) => new SecretKeySigner(member.secretKey);
const channelIdOf = ({ name }: SeedChannel) => fixedBytes(`channel ${name}`);

export async function seedCommunity({ emojis, media, relays, site, nowMs }: SeedInput): Promise<SeededCommunity> {
  const community = seededCommunity(relays);
  const foundedMs = nowMs - FOUNDED_DAYS_AGO * DAY_MS;
  try {
    const events = [
      ...(await at(foundedMs, () => writeEditions(community, foundedMs))),
      ...(await at(foundedMs, () => writeGuestbook(community, foundedMs))),
      ...(await at(foundedMs, () => writeLists(community, foundedMs))),
      await at(foundedMs, () => writeInvite(community)),
      await at(foundedMs, () => writeApplicationForm(community)),
    ];
    const mainChannelId = bytesToHex(fixedBytes('channel chat'));
    const inviteUrl = buildInviteLink(site, getPublicKey(INVITE.signerSecret), INVITE.token, relays);
    const chatUrl = `${site}/c/${community.idHex}/${mainChannelId}`;
    const cards = seedCards({ media, inviteUrl, chatUrl, nowMs });
    events.push(...cards.events);
    for (const channel of [...CHANNELS, PRIVATE_CHANNEL]) {
      const shown = channel.name === 'show-and-tell' ? { ...channel, lines: cards.lines } : channel;
      events.push(...(await writeConversation(community, shown, nowMs, emojis)));
    }
    return {
      communityId: community.idHex,
      mainChannelId,
      inviteUrl,
      applicationForm: applyFormNaddr(APPLY_KEY.pk, relays),
      events,
    };
  } finally {
    resetClockOffset();
  }
}

/** Wraps are dated now; here "now" is the moment that the seed tells of. */
async function at<Result>(ms: number, action: () => Promise<Result>): Promise<Result> {
  setClockOffset(ms - deviceMs());
  return action();
}

/** With all its keys. */
export function seededCommunity(relays: readonly string[]): Community {
  const secrets = {
    ownerSalt: fixedBytes('salt'),
    root: fixedBytes('root'),
    controlRoot: CONTROL_ROOT,
  };
  return { ...communityOver(secrets, NAME, OWNER.pubkey, relays), privateChannels: [privateChannelKey()] };
}

const privateChannelKey = (): ChannelKey => ({
  id: channelIdOf(PRIVATE_CHANNEL),
  key: fixedBytes('key-holders key'),
  epoch: 1n,
  name: PRIVATE_CHANNEL.name,
  priors: [],
});

async function writeEditions(community: Community, foundedMs: number): Promise<NostrEvent[]> {
  const signer = signerOf(OWNER);
  const binding = editionBindingKey(community.id);
  const events: NostrEvent[] = [];
  let secs = Math.floor(foundedMs / 1000);
  const write = async (vsk: string, entityId: Uint8Array, content: string) => {
    const rumor = buildControlEditionRumor({
      vsk,
      entityId,
      content,
      version: 1,
      binding,
      actorPubkey: OWNER.pubkey,
      createdAtSecs: secs++,
    });
    events.push(await wrapControlEdition(rumor, controlWriteKey(community), signer));
  };

  await write(
    EDITION.metadata,
    community.id,
    JSON.stringify({ name: NAME, description: DESCRIPTION, relays: [...community.relays] }),
  );
  const links = [getPublicKey(INVITE.signerSecret)];
  await write(EDITION.inviteLinks, inviteLinksEntityId(community.id, parseHex32(OWNER.pubkey)), JSON.stringify(links));
  await write(EDITION.role, everyoneEntityId(community.id), serializeEveryone(DEFAULT_EVERYONE_PERMISSIONS));
  const roleId = fixedBytes('role organisers');
  await write(
    EDITION.role,
    roleId,
    serializeRoleV2({
      roleId: bytesToHex(roleId),
      name: 'Organisers',
      rank: rankKeyBetween() ?? '',
      permissions: DEFAULT_EVERYONE_PERMISSIONS | MANAGER_PERMISSIONS,
      color: 0xe0a458,
      display: true,
      mentionable: true,
    }),
  );
  for (const name of ORGANISERS) {
    const { pubkey } = memberNamed(name);
    const grant = serializeGrant({ member: pubkey, roleIds: [bytesToHex(roleId)] });
    await write(EDITION.grant, grantEntityId(community.id, parseHex32(pubkey)), grant);
  }

  let categoryRank: string | undefined;
  const categoryIds = new Map<string, string>();
  for (const name of new Set(CHANNELS.flatMap(({ category }) => category ?? []))) {
    const id = fixedBytes(`category ${name}`);
    categoryRank = rankKeyBetween(categoryRank);
    categoryIds.set(name, bytesToHex(id));
    await write(EDITION.category, id, JSON.stringify({ name, position: categoryRank }));
  }
  let position: string | undefined;
  for (const channel of CHANNELS) {
    position = rankKeyBetween(position);
    const category = channel.category && categoryIds.get(channel.category);
    const metadata = {
      name: channel.name,
      private: false,
      topic: channel.topic,
      position,
      ...(category && { category }),
    };
    await write(EDITION.channel, channelIdOf(channel), JSON.stringify(metadata));
  }
  const { id, key, epoch } = privateChannelKey();
  const metadata = { name: PRIVATE_CHANNEL.name, private: true, topic: PRIVATE_CHANNEL.topic };
  await write(
    EDITION.channel,
    id,
    sealPrivateChannelMetadata(metadata, key, id, epoch, undefined, { creator: OWNER.pubkey }),
  );
  const organisersSeeIt: PermissionOverwrite = {
    scope: bytesToHex(id),
    target: { kind: 'role', id: bytesToHex(roleId) },
    allow: PERMISSIONS.VIEW_CHANNEL,
    deny: 0n,
  };
  await write(EDITION.overwrite, overwriteEntityId(community.id, organisersSeeIt), serializeOverwrite(organisersSeeIt));
  return events;
}

const writeGuestbook = (community: Community, foundedMs: number): Promise<NostrEvent[]> =>
  Promise.all(
    MEMBERS.map((member, index) => {
      const join = buildJoinRumor(member.pubkey, foundedMs + index * 60_000);
      return wrapGuestbookRumor(join, currentGuestbookStreamKey(community), signerOf(member));
    }),
  );

/** What the invite link leads to. It never expires. */
function writeInvite(community: Community): Promise<NostrEvent> {
  const { control_root: _, ...material } = joinMaterialFromCommunity(community, { relays: [...community.relays] });
  const bundle = { ...material, channels: [], description: DESCRIPTION, creator_npub: OWNER.pubkey, meta_v: 1 };
  return buildInviteBundleEvent(bundle, INVITE.token, INVITE.signerSecret, nowSeconds());
}

/** Where a build names it, people join by application. */
const writeApplicationForm = (community: Community): Promise<NostrEvent> =>
  buildApplyFormEvent(
    {
      ...defaultApplyForm(community.idHex, community.relays),
      pow: 14,
      questions: [
        { id: 'height', type: 'short', required: true, text: { en: 'How do you feel about heights?' }, maxLength: 300 },
      ],
      rules: { en: '# On the roof\n1. Nobody climbs the mast **alone**.\n2. Whoever empties the kettle fills it.' },
    },
    APPLY_KEY,
  );

/** Each member's own encrypted list of communities. Only organisers hold the key of the private channel. */
async function writeLists(community: Community, foundedMs: number): Promise<NostrEvent[]> {
  const fragments = await Promise.all(
    MEMBERS.map((member) => {
      const isOrganiser = member === OWNER || ORGANISERS.includes(member.name);
      const { controlRoot, ...rest } = community;
      const held: Community = isOrganiser
        ? { ...rest, ...(controlRoot && { controlRoot }) }
        : { ...rest, privateChannels: [] };
      const material = joinMaterialFromCommunity(held, { relays: [...community.relays] });
      const entry = { community_id: community.idHex, seed: material, current: material, added_at: foundedMs };
      const user = { method: 'nsec', pubkey: member.pubkey, signer: signerOf(member) } as const;
      return signCommunityListFragments(user, { entries: [entry], tombstones: [] });
    }),
  );
  return fragments.flat();
}

async function writeConversation(
  community: Community,
  channel: SeedChannel,
  nowMs: number,
  emojis: SeedInput['emojis'],
): Promise<NostrEvent[]> {
  const id = channelIdOf(channel);
  const idHex = bytesToHex(id) as ChannelId;
  const isPrivate = channel === PRIVATE_CHANNEL;
  const epoch = isPrivate ? 1n : community.rootEpoch;
  const stream: StreamKey = deriveChannelStreamKey(isPrivate ? privateChannelKey().key : community.root, id, epoch);
  const events: NostrEvent[] = [];
  const written = new Map<string, { readonly id: string; readonly pubkey: string }>();

  const write = async (member: Member, input: ChannelSendInput, ms: number, glossary: Line['definitions'] = []) => {
    const { pubkey: sender } = member;
    const definitions = glossary.map((definition) =>
      JSON.stringify({ scope: 'personal', author: sender, id: sender, version: '1', ...definition }),
    );
    const settings = { definitionsAutoAttach: true, definitions };
    const rumor = buildChannelRumor(input, { channel: { idHex, current: { epoch } }, sender, ms, settings });
    events.push(
      await at(ms, async () => {
        const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, stream, signerOf(member));
        return wrapStreamSeal(seal, stream, nowSeconds());
      }),
    );
    return rumor;
  };

  for (const line of channel.lines) {
    const ms = timeOf(line, nowMs);
    const parent = line.replyTo === undefined ? undefined : written.get(line.replyTo);
    const author = memberNamed(line.by);
    const replyTags = parent
      ? [
          ['q', parent.id, '', parent.pubkey],
          ['p', parent.pubkey],
        ]
      : [];
    const ownTags = [
      ...(line.bot ? [['bot', memberNamed(line.bot).pubkey]] : []),
      ...[...emojis].filter(([name]) => line.text.includes(`:${name}:`)).map((emoji) => ['emoji', ...emoji]),
    ];
    const answers = Object.keys(line.poll ?? {});
    const options = answers.map((label, index) => ({ id: String(index), label }));
    const input = line.poll
      ? pollOf({ question: line.text, options, pollType: 'singlechoice', durationDays: 0 })
      : { kind: line.kind, content: line.text, extraTags: [...replyTags, ...ownTags, ...(line.tags ?? [])] };
    const message = await write(author, input, ms, line.definitions);
    const target = { target: message.id, targetPubkey: message.pubkey };
    if (line.id) written.set(line.id, message);
    let later = ms;
    for (const [emoji, names] of Object.entries(line.reactions ?? {})) {
      for (const name of names) {
        later += 7_000;
        await write(memberNamed(name), { kind: REACTION_KIND, content: emoji, ...target }, later);
      }
    }
    for (const { id, label } of options) {
      for (const name of line.poll?.[label] ?? []) {
        later += 7_000;
        await write(memberNamed(name), voteIn(message.id, [id]), later);
      }
    }
    if (line.editedTo) {
      await write(author, { kind: CHANNEL_EDIT_KIND, content: line.editedTo, ...target }, ms + 40_000);
    }
  }
  return events;
}

/** What was said "today" before the clock has come that far was said during the last hour. */
function timeOf({ at: [daysAgo, time], by }: Line, nowMs: number): number {
  const [hours = 0, minutes = 0] = time.split(':').map(Number);
  const day = new Date(nowMs);
  // Not every day has 24 hours.
  day.setDate(day.getDate() - daysAgo);
  day.setHours(hours, minutes, by.length * 3, by.length * 71);
  const latestMs = nowMs - 3_600_000 + (hours * 60 + minutes) * 2_000;
  return Math.min(day.getTime(), latestMs);
}
