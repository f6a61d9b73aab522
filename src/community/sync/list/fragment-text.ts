// Serialises fragments deterministically, because devices compare the text with what relays have: known fields in a
// fixed order, then all others sorted by name.
import { canonicalJson } from '#src/community/protocol/writers/canonical-json.ts';
import { compactHex32 } from './compact-hex.ts';
import type {
  ChannelKeyEntry,
  CommunityListEntry,
  CommunityListFragment,
  CommunityTombstone,
  JoinMaterial,
} from './types.ts';

/** Entries are immutable, and the list is serialised for each comparison. */
const entryTexts = new WeakMap<CommunityListEntry, string>();

export function serializeFragment({ entries, frags, tombstones, ...extra }: CommunityListFragment): string {
  const known = {
    frags: JSON.stringify(frags),
    entries: entries.length > 0 && listText(entries.map(serializeEntry)),
    tombstones: tombstones.length > 0 && listText(tombstones.map(serializeTombstone)),
  };
  return objectText(known, extra);
}

export function serializeEntry(entry: CommunityListEntry): string {
  let text = entryTexts.get(entry);
  if (text === undefined) {
    const { added_at, community_id, current, seed, ...extra } = entry;
    const currentText = serializeJoinMaterial(current);
    const seedText = seed && serializeJoinMaterial(withDescriptionsOf(seed, current));
    const known = {
      community_id: keyText(community_id),
      seed: seedText !== currentText && seedText,
      current: currentText,
      added_at: JSON.stringify(added_at),
    };
    text = objectText(known, extra);
    entryTexts.set(entry, text);
  }
  return text;
}

export const serializeTombstone = ({ community_id, removed_at, ...extra }: CommunityTombstone): string =>
  objectText({ community_id: keyText(community_id), removed_at: JSON.stringify(removed_at) }, extra);

/** Without the community id, which is in the surrounding entry. */
function serializeJoinMaterial(material: JoinMaterial): string {
  const { community_id: _, channels, control_pk, control_root, name, relays, rev = 0, ...rest } = material;
  const { community_root, owner, owner_salt, root_epoch, ...extra } = rest;
  const isSound =
    [owner, owner_salt, community_root, name].every((text) => typeof text === 'string') &&
    typeof root_epoch === 'number';
  if (!isSound) throw new Error('malformed join material — refusing to serialize a corrupt snapshot');
  const known = {
    owner: keyText(owner),
    owner_salt: keyText(owner_salt),
    community_root: keyText(community_root),
    root_epoch: JSON.stringify(root_epoch),
    control_pk: control_pk !== undefined && keyText(control_pk),
    control_root: control_root !== undefined && keyText(control_root),
    channels: channels.length > 0 && listText(channels.map(serializeChannel)),
    relays: relays.length > 0 && JSON.stringify(relays),
    name: JSON.stringify(name),
    rev: rev > 0 && JSON.stringify(rev),
  };
  return objectText(known, extra);
}

const serializeChannel = ({ epoch, id, key, name, ...extra }: ChannelKeyEntry): string =>
  objectText(
    {
      id: keyText(id),
      key: key !== undefined && keyText(key),
      epoch: JSON.stringify(epoch),
      name: JSON.stringify(name),
    },
    extra,
  );

/**
 * Names and relays can change without a new key. Adopts them, so that the first material isn't written only because of
 * such a difference.
 */
function withDescriptionsOf(seed: JoinMaterial, { channels, name, relays }: JoinMaterial): JoinMaterial {
  const names = new Map(channels.map((channel) => [channel.id, channel.name]));
  return {
    ...seed,
    name,
    relays,
    channels: seed.channels.map((channel) => ({ ...channel, name: names.get(channel.id) ?? channel.name })),
  };
}

const keyText = (text: string): string => JSON.stringify(compactHex32(text));
const listText = (texts: readonly string[]): string => `[${texts.join(',')}]`;

/** `known`: serialised values. Missing ones are left out. */
function objectText(known: Readonly<Record<string, string | false | undefined>>, extra: object): string {
  const members = Object.entries(known).flatMap(([name, text]) => (text ? `"${name}":${text}` : []));
  const others = canonicalJson(extra).slice(1, -1);
  return `{${[...members, ...(others ? [others] : [])].join(',')}}`;
}
