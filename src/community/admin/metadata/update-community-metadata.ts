import { isRecord } from '#src/core/shapes.ts';
import { buildMetadataEdition } from '#src/community/protocol/editions/kind-editions.ts';
import type { EncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import type { CommunityMetadata } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import { type HashtagAliases, readHashtagAliases, withHashtagAliases } from './hashtag-aliases.ts';

/** Changes to a community's name, images and settings. Omitted fields stay unchanged. */
export interface CommunityMetadataPatch {
  readonly name?: string;
  readonly description?: string;
  /** `null` removes the image. */
  readonly icon?: EncryptedImageRef | null;
  readonly banner?: EncryptedImageRef | null;
  readonly relays?: readonly string[];
  /** Servers for calls. */
  readonly av_brokers?: readonly string[];
  /** In seconds; 0 keeps messages forever. */
  readonly message_expiration?: number;
  readonly hashtagAliases?: HashtagAliases;
  /** Other settings. `undefined` removes a setting. */
  readonly custom?: Readonly<Record<string, unknown>>;
}

/**
 * Either a patch or a function that derives it from the latest metadata. The function returns `undefined` if there is
 * nothing to change.
 */
export type MetadataChange =
  | CommunityMetadataPatch
  | ((newest: CommunityMetadata) => CommunityMetadataPatch | undefined);

export async function updateCommunityMetadata(
  { community, pool, user }: Pick<CommunityAccess, 'pool' | 'user' | 'community'>,
  change: MetadataChange,
): Promise<void> {
  const { id, idHex, name, relays } = community;
  await runSerialByKey(idHex, async () => {
    const state = await newestControlState(community);
    const base = state.metadata ?? { name, relays };
    const patch = typeof change === 'function' ? change(base) : change;
    if (!patch) return;
    const next = patchMetadata(base, patch);
    const edition = buildMetadataEdition(id, next, nextEditionFields(state, id, user.pubkey, id));
    // Also sent to the previous relays, so that members who still use them learn about the new ones.
    const targets = patch.relays && { relays: [...new Set<string>([...relays, ...patch.relays])] };
    await publishControlEdition(pool, community, user.signer, edition, targets);
  });
}

export function patchMetadata(base: CommunityMetadata, patch: CommunityMetadataPatch): CommunityMetadata {
  const { custom, hashtagAliases, ...fields } = patch;
  const { av_brokers: brokers, banner, description, icon, message_expiration: lifetime, name, relays } = fields;
  const aliased = hashtagAliases ? withCheckedAliases(base, hashtagAliases) : base;
  const settings = present({ ...(isRecord(aliased.custom) && aliased.custom), ...custom });
  const next = {
    ...base,
    ...(name !== undefined && { name: name.trim() }),
    ...(description !== undefined && { description: description.trim() || undefined }),
    ...(icon !== undefined && { icon: icon ?? undefined }),
    ...(banner !== undefined && { banner: banner ?? undefined }),
    ...(relays && { relays }),
    ...(brokers && { av_brokers: brokers.length > 0 ? brokers : undefined }),
    ...(lifetime !== undefined && { message_expiration: lifetime >= 1 ? Math.floor(lifetime) : undefined }),
    custom: Object.keys(settings).length > 0 ? settings : undefined,
  };
  return present(next) as CommunityMetadata;
}

/** Rejects aliases that `readHashtagAliases` would leave out. */
function withCheckedAliases(base: CommunityMetadata, aliases: HashtagAliases): CommunityMetadata {
  const next = withHashtagAliases(base, aliases);
  if (JSON.stringify(readHashtagAliases(next)) !== JSON.stringify(aliases)) throw new Error('Invalid hashtag aliases');
  return next;
}

const present = (record: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));
