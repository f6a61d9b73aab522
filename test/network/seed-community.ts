// The local network's community, created with the app's own protocol code: roles, categories, channels, some days of
// conversation, and the lists by which members find it on a new device.
import { bytesToHex } from '@noble/hashes/utils.js';
import { getPublicKey } from 'nostr-tools/pure';
import { signSettingsDoc } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { deriveSettingsKeyring } from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND, settingsRootTags, writeSettingsRoot } from '#src/accounts/settings/keys/settings-root.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { deviceMs, nowMs, nowSeconds, resetClockOffset, setClockOffset } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { applyFormNaddr, buildApplyFormEvent, deriveApplyFormKey } from '#src/community/admin/apply/apply-form.ts';
import { defaultApplyForm } from '#src/community/admin/apply/parse-apply-form.ts';
import {
  APP_DATA,
  type AppDataId,
  appDataLabel,
  currentAppDataStreamKey,
} from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { sealPrivateChannelMetadata } from '#src/community/protocol/editions/seal-private-channel.ts';
import { ROOT_SIGNAL, rootVoucherOf } from '#src/community/protocol/fold/root-voucher.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { buildInviteBundleEvent } from '#src/community/protocol/invites/bundle-events.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { emptyCreatorInviteList } from '#src/community/protocol/invites/creator-invite-list.ts';
import { INVITE_TOKEN_BYTES } from '#src/community/protocol/invites/invite-secrets.ts';
import type { InviteLinkEntry } from '#src/community/protocol/invites/types.ts';
import {
  editionBindingKey,
  everyoneEntityId,
  grantEntityId,
  inviteLinksEntityId,
  signalEntityId,
} from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND, EDITION, ENCRYPTED_SEAL_KIND, INVITE_LIST_KIND } from '#src/community/protocol/kinds.ts';
import { serializeGrant } from '#src/community/protocol/roster/grant-content.ts';
import { serializeOverwrite } from '#src/community/protocol/roster/overwrite-content.ts';
import { overwriteEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import {
  DEFAULT_EVERYONE_PERMISSIONS,
  MANAGER_PERMISSIONS,
  PERMISSIONS,
} from '#src/community/protocol/roster/permissions.ts';
import { MOVE_MESSAGES_ROLE_FLAG } from '#src/community/protocol/roster/move-messages.ts';
import { rankKeyBetween } from '#src/community/protocol/roster/reassign-rank-keys.ts';
import { serializeEveryone, serializeRoleV2 } from '#src/community/protocol/roster/role-content.ts';
import type {
  ChannelKey,
  ChannelSendInput,
  Community,
  PermissionOverwrite,
  StreamKey,
} from '#src/community/protocol/types.ts';
import { type GitAttachment, setChannelGitRepositories } from '#src/community/protocol/rules/channel-git.ts';
import { applyTopicDetails, type TopicDetails } from '#src/community/protocol/rules/topic-metadata.ts';
import { buildCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { signCommunityListFragments } from '#src/community/sync/list/publish-fragments.ts';
import { pollOf, threadReplyTo, voteIn } from '#src/community/sync/send/channel-writes.ts';
import { buildChannelRumor } from '#src/community/sync/send/build-channel-rumor.ts';
import { encryptAttachmentFile } from '#src/core/media/attachment-crypto.ts';
import type { MediaServer } from './media-server.ts';
import { drawPortrait } from './portrait.ts';
import { seedCards } from './seed-cards.ts';
import { CHANNELS, ORGANISERS, PRIVATE_CHANNEL, type Line, type SeedChannel } from './seed-conversation.ts';
import { fixedBytes, type Member, memberNamed, MEMBERS, settingsRootOf } from './seed-members.ts';

/**
 * Everything the seed takes from outside. The same relays and site must be the ones the apps under
 * test will use, because both are written into signed events and links and can't be changed
 * afterwards without seeding again.
 */
export interface SeedInput {
  /**
   * Pictures are uploaded while the events are being built, since each message or channel icon has
   * to contain the URL that `put` returns.
   */
  readonly media: MediaServer;
  readonly relays: readonly string[];
  /**
   * Is put directly in front of `/c/<community>/<channel>`, so it must come without a slash at the
   * end.
   */
  readonly site: string;
  /**
   * The moment from which all ages are counted backwards. Inside the functions that take it, this
   * number hides the imported `nowMs()`, which reads the adjustable clock instead.
   */
  readonly nowMs: number;
  /** The URLs of custom emoji, by shortcode. */
  readonly emojis: ReadonlyMap<string, string>;
}

/**
 * What a test needs to open the seeded community. The keys aren't included; code that needs them
 * calls `seededCommunity` again with the same relays.
 */
export interface SeededCommunity {
  readonly communityId: string;
  readonly mainChannelId: string;
  readonly inviteUrl: string;
  /** The form's address. */
  readonly applicationForm: string;
  /**
   * Signed and wrapped, but not sent: the caller has to bring them to the relays. They aren't
   * sorted by time. The move of a message, for example, comes before the reactions to it although
   * it is dated later than they are.
   */
  readonly events: readonly NostrEvent[];
}

const NAME = 'Ostrel';
const DESCRIPTION = 'A rooftop, some antennas and the people who keep both standing.';
/**
 * Good enough for the founding date, where an hour more or less changes nothing. `timeOf` counts
 * calendar days instead, because its lines name a time of day.
 */
const DAY_MS = 86_400_000;
/**
 * Must be more days than the age of the oldest line in the conversations, which is 6. Otherwise
 * people would write before the channels exist and before they have joined.
 */
const FOUNDED_DAYS_AGO = 30;
/**
 * Also compared by identity in `writeLists`, so it has to be the very object that `MEMBERS`
 * contains, not a copy of it.
 */
const OWNER = memberNamed('owner');
/**
 * Kept as a constant of its own because two things must be derived from the same bytes: the
 * community's keys and the key of the application form.
 */
const CONTROL_ROOT = fixedBytes('control root');
/** Everybody who has ever been staff can sign with this key. */
export const applyKey = () => deriveApplyFormKey(CONTROL_ROOT);
/**
 * The link's public key appears in the URL and in the owner's edition about links, and its secret
 * key signs the bundle. All of them read this constant, so that they can't drift apart. The token
 * is cut to the length that the protocol prescribes.
 */
const INVITE = { signerSecret: fixedBytes('invite link'), token: fixedBytes('invite').slice(0, INVITE_TOKEN_BYTES) };

const signerOf = (member: Pick<Member, 'secretKey'>) => new SecretKeySigner(member.secretKey);
/**
 * The id depends on nothing but the name, so `below`, `under` and `writeTopic` can refer to a
 * channel without looking it up. The other side of this: renaming a channel creates a different
 * one, and a misspelt reference gives the id of a channel that doesn't exist, without an error.
 */
const channelIdOf = ({ name }: Pick<SeedChannel, 'name'>) => fixedBytes(`channel ${name}`);

/**
 * Builds the whole history in memory. First come the founding events, all with the clock at the
 * same moment, then the cards, then one conversation after the other. The steps must stay
 * sequential: they share one global clock offset, and two of them running side by side would date
 * each other's events.
 */
export async function seedCommunity({ emojis, media, relays, site, nowMs }: SeedInput): Promise<SeededCommunity> {
  const community = seededCommunity(relays);
  const foundedMs = nowMs - FOUNDED_DAYS_AGO * DAY_MS;
  // Built before the events because both the owner's list of links and the cards contain it.
  const inviteUrl = buildInviteLink(site, getPublicKey(INVITE.signerSecret), INVITE.token, relays);
  try {
    const events = [
      ...(await at(foundedMs, () => writeEditions(community, foundedMs, media))),
      ...(await at(foundedMs, () => writeGuestbook(community, foundedMs))),
      ...(await at(foundedMs, () => writeLists(community, foundedMs))),
      ...(await at(foundedMs, () => writeSettings(community))),
      await at(foundedMs, () => writeInvite(community)),
      await at(foundedMs, () => writeInviteList(community, inviteUrl)),
      await at(foundedMs, () => writeApplicationForm(community)),
    ];
    // The same label that `channelIdOf` makes for the channel "chat". If the main channel gets
    // another name, this has to change with it.
    const mainChannelId = bytesToHex(fixedBytes('channel chat'));
    const chatUrl = `${site}/c/${community.idHex}/${mainChannelId}`;
    // Has to run before the loop, which takes the lines of "show-and-tell" from the result.
    const cards = seedCards({ media, inviteUrl, chatUrl, nowMs });
    events.push(...cards.events);
    for (const channel of [...CHANNELS, PRIVATE_CHANNEL]) {
      // Only this channel is copied. The private one must reach `writeConversation` as the
      // original object, because it is recognised there by identity.
      const shown = channel.name === 'show-and-tell' ? { ...channel, lines: cards.lines } : channel;
      events.push(...(await writeConversation(community, shown, { emojis, media, nowMs })));
    }
    return {
      communityId: community.idHex,
      mainChannelId,
      inviteUrl,
      applicationForm: applyFormNaddr(applyKey().pk, relays),
      events,
    };
  } finally {
    // Also runs if a step throws. Without it the clock would stay at the time of the last message,
    // and whatever the process signs next would carry a date in the past.
    resetClockOffset();
  }
}

/** Runs the action with the clock set to `ms`, because wraps are always dated with the current time. */
export async function at<Result>(ms: number, action: () => Promise<Result>): Promise<Result> {
  // Measured from the device's clock and not from the shifted one, so that calls in a row don't
  // add up. With the device at 1,000,000 and `ms` at 400,000 the offset is -600,000, whatever it
  // was before. The clock isn't frozen: it runs on from `ms`.
  setClockOffset(ms - deviceMs());
  // Nothing is restored here, and the action may still be running when the next line of the caller
  // is reached. Callers must await the result before they use `at` again, and reset the offset
  // when they are done.
  return action();
}

/** The community with all its keys. */
export function seededCommunity(relays: readonly string[]): Community {
  const secrets = {
    ownerSalt: fixedBytes('salt'),
    root: fixedBytes('root'),
    controlRoot: CONTROL_ROOT,
  };
  // The private channel is added afterwards, over whatever `buildCommunity` sets. This object
  // therefore holds every secret, and `writeLists` and `writeInvite` have to take away what their
  // readers shouldn't get.
  return { ...buildCommunity(secrets, NAME, OWNER.pubkey, relays), privateChannels: [privateChannelKey()] };
}

/**
 * Epoch 1 appears again in `writeConversation`, where the channel's stream key is derived. The two
 * must agree, or the messages would be encrypted for a stream that holders of this key don't look
 * at.
 */
const privateChannelKey = (): ChannelKey => ({
  id: channelIdOf(PRIVATE_CHANNEL),
  key: fixedBytes('key-holders key'),
  epoch: 1n,
  name: PRIVATE_CHANNEL.name,
  priors: [],
});

/**
 * Writes the community's structure as the owner: its description, links, roles, grants, categories
 * and channels. Ids are derived from names, so later editions can refer to earlier ones without
 * reading them back.
 */
async function writeEditions(community: Community, foundedMs: number, media: MediaServer): Promise<NostrEvent[]> {
  const signer = signerOf(OWNER);
  const binding = editionBindingKey(community.id);
  const events: NostrEvent[] = [];
  // Each edition gets its own second, in the order of the calls: the metadata has the founding
  // time, the invite links one second more, and the first of the 11 public channels nine more.
  // Their order is thus clear from the dates alone.
  let secs = Math.floor(foundedMs / 1000);
  // The version is fixed at 1, which is right only as long as each entity is written once. A
  // second edition of the same entity would need version 2.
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
  await write(EDITION.signal, signalEntityId(community.id, ROOT_SIGNAL), JSON.stringify(rootVoucherOf(community)));
  await write(EDITION.role, everyoneEntityId(community.id), serializeEveryone(DEFAULT_EVERYONE_PERMISSIONS));
  const roleId = fixedBytes('role organisers');
  // The permissions are bit flags. The union with those of everyone means that the role stands on
  // its own and doesn't depend on what the other role grants.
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
      extra: { [MOVE_MESSAGES_ROLE_FLAG]: true },
    }),
  );
  // One grant for each organiser, under an id derived from the member's key. The owner isn't in
  // the list and gets no role.
  for (const name of ORGANISERS) {
    const { pubkey } = memberNamed(name);
    const grant = serializeGrant({ member: pubkey, roleIds: [bytesToHex(roleId)] });
    await write(EDITION.grant, grantEntityId(community.id, parseHex32(pubkey)), grant);
  }

  let categoryRank: string | undefined;
  const categoryIds = new Map<string, string>();
  // Channels without a category contribute nothing, and the set keeps each name once, in the order
  // in which it first appears. "Rooftop" comes first because "weather-pictures" stands before
  // "build-logs". The categories must be written before the loop over the channels, which reads
  // `categoryIds`.
  for (const name of new Set(CHANNELS.flatMap(({ category }) => category ?? []))) {
    const id = fixedBytes(`category ${name}`);
    categoryRank = rankKeyBetween(categoryRank);
    categoryIds.set(name, bytesToHex(id));
    await write(EDITION.category, id, JSON.stringify({ name, position: categoryRank }));
  }
  let position: string | undefined;
  for (const channel of CHANNELS) {
    // Each key is made from the one before it, so that the channels appear in the order of
    // `CHANNELS`.
    position = rankKeyBetween(position);
    const category = channel.category && categoryIds.get(channel.category);
    // Optional fields are left out altogether instead of being written as empty, so that a plain
    // channel has neither `view` nor `category` in its content.
    const metadata = {
      name: channel.name,
      private: false,
      topic: channel.topic,
      position,
      ...(channel.view && { view: channel.view }),
      ...(category && { category }),
    };
    const details = await topicDetailsOf(channel, media);
    await write(EDITION.channel, channelIdOf(channel), JSON.stringify(applyTopicDetails(metadata, details)));
  }
  const { id, key, epoch } = privateChannelKey();
  const metadata = { name: PRIVATE_CHANNEL.name, private: true, topic: PRIVATE_CHANNEL.topic };
  // An edition can be read by every member, so the name and topic of this channel are sealed with
  // the channel's own key. The private channel has no position, category or picture.
  await write(
    EDITION.channel,
    id,
    sealPrivateChannelMetadata(metadata, key, id, epoch, undefined, { creator: OWNER.pubkey }),
  );
  // Permission and key are separate things. This overwrite allows the role to view the channel and
  // denies nothing, but an organiser can read the messages only with the key that `writeLists`
  // hands out.
  const organisersSeeIt: PermissionOverwrite = {
    scope: bytesToHex(id),
    target: { kind: 'role', id: bytesToHex(roleId) },
    allow: PERMISSIONS.VIEW_CHANNEL,
    deny: 0n,
  };
  await write(EDITION.overwrite, overwriteEntityId(community.id, organisersSeeIt), serializeOverwrite(organisersSeeIt));
  return events;
}

async function topicDetailsOf(
  { below, hasPicture, names, topic }: SeedChannel,
  media: MediaServer,
): Promise<TopicDetails> {
  // Calculated from the parent's name, so the parent may come later in `CHANNELS`. For
  // "pass-times" this is the id of "weather-pictures".
  const parentId = below && (bytesToHex(channelIdOf({ name: below })) as ChannelId);
  const details = { description: topic, ...(names && { names }), ...(parentId && { parentId }) };
  if (!hasPicture) return details;
  const picture = new Uint8Array(drawPortrait(bytesToHex(fixedBytes('picture'))));
  // The media server gets only the encrypted bytes, which is why they are uploaded without an
  // image type. The key and nonce travel in the channel's details, and without them the icon
  // couldn't be displayed.
  const { file, key, nonce, originalHash: hash } = await encryptAttachmentFile(new File([picture], 'sky.png'));
  const url = media.put(new Uint8Array(await file.arrayBuffer()), 'application/octet-stream', OWNER.pubkey);
  return { ...details, icon: { url, key, nonce, hash } };
}

const writeGuestbook = (community: Community, foundedMs: number): Promise<NostrEvent[]> =>
  Promise.all(
    MEMBERS.map((member, index) => {
      // The members join one minute apart, in the order of `MEMBERS`: the first at the founding,
      // the fourth three minutes later. Only the time inside the rumor differs. All wraps are made
      // at the same clock time, so they can be built in parallel.
      const join = buildJoinRumor(member.pubkey, foundedMs + index * 60_000);
      return wrapGuestbookRumor(join, currentGuestbookStreamKey(community), signerOf(member));
    }),
  );

/** The bundle that the invite link refers to. It never expires. */
function writeInvite(community: Community): Promise<NostrEvent> {
  // Whoever has the link can open the bundle, so the control root is taken out and the list of
  // channels is emptied. Newcomers get the public channels, but neither the staff's key nor the
  // private channel.
  const { control_root: _, ...material } = joinMaterialFromCommunity(community, { relays: [...community.relays] });
  const bundle = { ...material, channels: [], description: DESCRIPTION, creator_npub: OWNER.pubkey, meta_v: 1 };
  return buildInviteBundleEvent(bundle, INVITE.token, INVITE.signerSecret, nowSeconds());
}

/**
 * The owner's list of invite links. It includes their secret keys, so that all of the owner's devices can renew the
 * links.
 */
async function writeInviteList(community: Community, url: string): Promise<NostrEvent> {
  const signer = signerOf(OWNER);
  const entry: InviteLinkEntry = {
    token: bytesToHex(INVITE.token),
    signer_sk: bytesToHex(INVITE.signerSecret),
    community_id: community.idHex,
    url,
    created_at: nowSeconds(),
    epoch: Number(community.rootEpoch),
  };
  const list = { ...emptyCreatorInviteList, entries: [entry] };
  // Encrypted by the owner to the owner's own key, so nobody else can read the secret keys in it.
  const content = await signer.nip44.encrypt(OWNER.pubkey, JSON.stringify(list));
  return OWNER.sign({ kind: INVITE_LIST_KIND, content, tags: [], created_at: nowSeconds() });
}

/** If the app's settings contain the form's address, users apply to join. */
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
    applyKey(),
  );

/** The encrypted community list of each member. Only organisers get the key of the private channel. */
async function writeLists(community: Community, foundedMs: number): Promise<NostrEvent[]> {
  const fragments = await Promise.all(
    MEMBERS.map((member) => {
      // `ORGANISERS` doesn't contain the owner, who therefore needs the extra check.
      const isOrganiser = member === OWNER || ORGANISERS.includes(member.name);
      const { controlRoot, ...rest } = community;
      // Takes the control root out for everybody and puts it back for organisers. Alice keeps it
      // together with the private channel's key; Lin gets neither. A new secret in `Community`
      // would go to all members through `rest` unless it is removed here too.
      const held: Community = isOrganiser
        ? { ...rest, ...(controlRoot && { controlRoot }) }
        : { ...rest, privateChannels: [] };
      const material = joinMaterialFromCommunity(held, { relays: [...community.relays] });
      // The two are the same because no key has changed since the members joined.
      const entry = { community_id: community.idHex, seed: material, current: material, added_at: foundedMs };
      const user = { method: 'nsec', pubkey: member.pubkey, signer: signerOf(member) } as const;
      return signCommunityListFragments(user, { entries: [entry], tombstones: [] });
    }),
  );
  // A member's list can consist of several events.
  return fragments.flat();
}

/** All members subscribe to all text channels, including the private one, in case they get access later. */
async function writeSettings(community: Community): Promise<NostrEvent[]> {
  // Forums count as text here, and only voice channels are dropped. Of the 12 channels, "on-air"
  // and "workbench" fall away and 10 remain.
  const topicSubscriptions = [...CHANNELS, PRIVATE_CHANNEL]
    .filter(({ view }) => view !== 'voice')
    .map((channel) => `${community.idHex}:${bytesToHex(channelIdOf(channel))}`);
  const events = MEMBERS.map(async (member) => {
    // The root event and the settings document must come from the same root. A new device decrypts
    // the first with the member's key and derives from it the key under which it finds the second.
    const root = settingsRootOf(member.name);
    const rootEvent = member.sign({
      kind: APP_DATA_KIND,
      content: await signerOf(member).nip44.encrypt(member.pubkey, writeSettingsRoot(root)),
      tags: settingsRootTags(),
      created_at: nowSeconds(),
    });
    const { rail } = deriveSettingsKeyring(root).settings;
    return [rootEvent, await signSettingsDoc(rail, { topicSubscriptions }, nowSeconds(), [])];
  });
  return (await Promise.all(events)).flat();
}

/**
 * Writes each line with everything that belongs to it: the message, its move, reactions, votes and
 * edit. One message after the other, because each one sets the global clock and later lines need
 * the ids of earlier ones.
 */
async function writeConversation(
  community: Community,
  channel: SeedChannel,
  { emojis, media, nowMs }: Pick<SeedInput, 'emojis' | 'media' | 'nowMs'>,
): Promise<NostrEvent[]> {
  const id = channelIdOf(channel);
  const idHex = bytesToHex(id) as ChannelId;
  // Compares the object, not the name. A copy of the private channel would be treated as a public
  // one and encrypted with the community's root, which all members have.
  const isPrivate = channel === PRIVATE_CHANNEL;
  const epoch = isPrivate ? 1n : community.rootEpoch;
  const stream: StreamKey = deriveChannelStreamKey(isPrivate ? privateChannelKey().key : community.root, id, epoch);
  const events: NostrEvent[] = [];
  // Belongs to this one channel, so lines can't refer to messages in another.
  const written = new Map<string, Awaited<ReturnType<typeof write>>>();

  // The message itself carries `ms`, but the wrap takes its date from the clock. Both have to be
  // set, or the relays would show a time other than the app does. Returns the rumor because
  // replies, reactions and edits need its id.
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
    // A reference to a line that hasn't been written yet gives undefined, and the message then
    // appears as an ordinary one, without an error.
    const parent = line.replyTo === undefined ? undefined : written.get(line.replyTo);
    const author = memberNamed(line.by);
    const replyTags = parent
      ? [
          ['q', parent.id, '', parent.pubkey],
          ['p', parent.pubkey],
        ]
      : [];
    const ownTags = [
      ...(line.title ? [['subject', line.title]] : []),
      ...(line.bot ? [['bot', memberNamed(line.bot).pubkey]] : []),
      ...[...emojis].filter(([name]) => line.text.includes(`:${name}:`)).map((emoji) => ['emoji', ...emoji]),
    ];
    const answers = Object.keys(line.poll ?? {});
    // The ids are positions: "Friday after school" is 0, "Saturday morning" 1, "After the rain" 2.
    // Labels that are whole numbers would break the written order, because JavaScript puts such
    // keys first.
    const options = answers.map((label, index) => ({ id: String(index), label }));
    // The pictures are drawn from the title and a running number, so a post with 5 pictures uses
    // the numbers 0 to 4 and gets the same ones in every run.
    const pictures = Array.from({ length: line.pictures ?? 0 }, (_, at) =>
      media.put(
        new Uint8Array(drawPortrait(bytesToHex(fixedBytes(`${line.title} ${at}`)))),
        'image/png',
        author.pubkey,
      ),
    );
    // Each picture's URL gets its own line below the text. Without pictures the text stays as it
    // is.
    const text = [line.text, ...pictures].join('\n');
    const commented = written.get(line.commentOn ?? '');
    const tags = [...replyTags, ...ownTags, ...(line.tags ?? [])];
    // The first case that fits wins. A poll takes only its question and answers, so tags and
    // pictures have no effect on it. A comment has the pictures' URLs in its text, and only an
    // ordinary message or post describes them in `imeta` tags as well.
    const input = line.poll
      ? pollOf({ question: line.text, options, pollType: 'singlechoice', durationDays: 0 })
      : commented
        ? threadReplyTo(commented, text, tags)
        : {
            kind: line.kind,
            content: text,
            extraTags: [...tags, ...pictures.map((url) => ['imeta', `url ${url}`, 'm image/png'])],
          };
    const message = await write(author, input, ms, line.definitions);
    const target = { target: message.id, targetPubkey: message.pubkey };
    // Happens after the write because the id is only known then. A line can thus be referred to
    // only by lines below it.
    if (line.id) written.set(line.id, message);
    const { under } = line;
    if (under) {
      const move = { from: channel.name, messageId: message.id, under };
      // One minute after the message. `writeMove` reads its date from the clock, so it has to be
      // called inside the action and not before it.
      events.push(await at(ms + 60_000, () => writeMove(community, move)));
    }
    // Reactions and votes share this counter and follow at intervals of seven seconds. In the poll
    // about the oscilloscopes, three votes come after 7, 14 and 21 seconds, the fourth after 28
    // and the last after 35.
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

export interface SeedMove {
  readonly messageId: string;
  /** The channel in which the message was written. */
  readonly from: string;
  /** The channels in which to show the message. */
  readonly under: readonly string[];
  readonly by?: Member;
}

/** Only has an effect if the author may move messages. */
export function writeMove(community: Community, { by = OWNER, from, messageId, under }: SeedMove): Promise<NostrEvent> {
  // Unknown names aren't noticed; they simply give the id of a channel that nobody has created.
  const idHexOf = (name: string) => bytesToHex(channelIdOf({ name }));
  // The destinations are exactly the given names. The original channel isn't added, so it has to
  // be listed if the message should stay visible there too.
  const move = { source: idHexOf(from), destinations: under.map(idHexOf), op: 'set', ids: [messageId] };
  return writeAppData(community, by, APP_DATA.topicMoves, move);
}

/** Signs a part of the community's shared data. */
export function writeAppData(
  community: Community,
  by: Pick<Member, 'pubkey' | 'secretKey'>,
  app: AppDataId,
  content: Readonly<Record<string, unknown>>,
  ms = nowMs(),
): Promise<NostrEvent> {
  // The content's own fields come last and would replace `app` or `community` if they had the same
  // names. The default for `ms` is read at each call, so inside `at` it is the shifted time.
  const rumor = buildStreamRumor({
    kind: APP_DATA_KIND,
    content: JSON.stringify({ app, community: community.idHex, ...content }),
    tags: [['d', appDataLabel(app, community.idHex)]],
    pubkey: by.pubkey,
    ms,
  });
  // The wrapping is the same as for the guestbook, but with the key of this app's own stream.
  return wrapGuestbookRumor(rumor, currentAppDataStreamKey(community, app), signerOf(by));
}

/** A new topic, as if the owner had created it in another app. */
export function writeTopic(
  community: Community,
  name: string,
  below: string,
  repositories: readonly GitAttachment[] = [],
): Promise<NostrEvent> {
  const parentId = bytesToHex(channelIdOf({ name: below })) as ChannelId;
  const metadata = applyTopicDetails({ name, private: false }, { parentId });
  // Version 1 assumes that no channel of this name exists yet. With a name from `CHANNELS` the id
  // would be the same, and the edition would compete with the seeded one.
  const rumor = buildControlEditionRumor({
    vsk: EDITION.channel,
    entityId: channelIdOf({ name }),
    content: JSON.stringify(repositories.length > 0 ? setChannelGitRepositories(metadata, repositories) : metadata),
    version: 1,
    binding: editionBindingKey(community.id),
    actorPubkey: OWNER.pubkey,
    createdAtSecs: nowSeconds(),
  });
  return wrapControlEdition(rumor, controlWriteKey(community), signerOf(OWNER));
}

/** When the line was written. If that time is still to come today, returns a time within the last hour. */
export function timeOf({ at: [daysAgo, time], by }: Pick<Line, 'at' | 'by'>, nowMs: number): number {
  // Hours and minutes are in the time zone of the machine that seeds, because `setHours` below
  // uses local time.
  const [hours = 0, minutes = 0] = time.split(':').map(Number);
  const day = new Date(nowMs);
  // Days don't always have 24 hours.
  day.setDate(day.getDate() - daysAgo);
  // The length of the name provides seconds and milliseconds, so that messages of the same minute
  // don't coincide. At 15:55 "sven" writes at 12.284 seconds and "kettle" at 18.426, so the bot's
  // answer follows the command.
  day.setHours(hours, minutes, by.length * 3, by.length * 71);
  // Two seconds per minute of the day, counted from an hour ago, keep the order of lines that are
  // still to come. 07:05 gives 850 seconds and ends up 45:50 minutes before now. Even 23:59 stays
  // about 12 minutes in the past, which leaves room for the reactions, edits and moves that are
  // dated after the message.
  const latestMs = nowMs - 3_600_000 + (hours * 60 + minutes) * 2_000;
  return Math.min(day.getTime(), latestMs);
}
