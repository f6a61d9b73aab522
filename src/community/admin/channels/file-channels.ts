// Channel categories. With ranked roles, they are records with their own permissions, with which their channels can be
// synced. Otherwise, a category is just a name stored in each channel.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { formatList, translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { isAtMostBytes } from '#src/community/protocol/roster/content-values.ts';
import { mayWriteChannelSync } from '#src/community/protocol/roster/may-write-overwrite.ts';
import type { ChannelMetadata, ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { withLegacyCategory } from '#src/community/sync/channels/legacy-placement.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import { createCategory, renameCategory } from '../roles/edits/ranked-edits.ts';
import type { EditBasis } from '../roles/edits/run-edit.ts';
import { newEntityId } from '../roles/ranked/ranked-edit.ts';
import { askAndChange } from '../roles/upholding/uphold-moderation.ts';
import { withSync } from '../roles/upholding/with-change.ts';
import { forgetMove, noteMove } from './channel-moves.ts';
import { requireChannelManager, requireLiveChannel } from './channel-rights.ts';
import { editChannel } from './edit-channel.ts';
import { syncChannel } from './sync-channel.ts';

const TEXTS = messageDescriptorMap({
  nameTooLong: {
    id: 'useCommunityActions.categoryNameTooLong',
    defaultMessage: 'Category names are limited to {max} bytes.',
  },
  needsPermission: {
    id: 'useCommunityActions.fileNeedsPermission',
    defaultMessage: 'Filing a channel needs the Manage-channels permission.',
  },
  noSuchCategory: {
    id: 'useCommunityActions.noSuchCategory',
    defaultMessage: "There's no category by that name.",
  },
  keptOwnRules: {
    id: 'useCommunityActions.keptOwnRules',
    defaultMessage:
      '{count, plural, one {{names} keeps its own permissions} other {{names} keep their own permissions}}',
  },
  keptOwnRulesHint: {
    id: 'useCommunityActions.keptOwnRulesHint',
    defaultMessage: "To follow the category's rules instead, sync from the category's permissions.",
  },
});
const NAME_MAX_BYTES = 64;

interface Filing {
  readonly channelIdHex: ChannelId;
  /** A name or an id. Without it, the channel is moved out of its category. */
  readonly category?: string | undefined;
}

export function setChannelCategory(access: CommunityAccess, filing: Filing): Promise<void> {
  const { category, channelIdHex } = filing;
  const preview = ({ state }: EditBasis) =>
    withCategoryRules(state, access.user.pubkey, channelIdHex, resolveCategoryId(state, category?.trim()));
  return askAndChange(access, preview, () => fileChannel(access, filing));
}

async function fileChannel(access: CommunityAccess, { category = '', channelIdHex }: Filing): Promise<void> {
  const text = category.trim();
  if (!isAtMostBytes(text, NAME_MAX_BYTES)) throw new Error(translate(TEXTS.nameTooLong, { max: NAME_MAX_BYTES }));
  let categoryId: Hex64 | undefined;
  await editChannel(access, channelIdHex, (state) => {
    requireLiveChannel(state, channelIdHex);
    requireChannelManager(state, access.user.pubkey, TEXTS.needsPermission);
    if (!state.rankedRoster) return { metadata: (metadata) => withLegacyCategory(metadata, text) };
    categoryId = resolveCategoryId(state, text);
    if (text && !categoryId) throw new Error(translate(TEXTS.noSuchCategory));
    if (categoryId) noteMove(access, channelIdHex, categoryId);
    return { metadata: (metadata) => withCategory(metadata, categoryId) };
  });
  if (categoryId) await syncChannelsToCategory(access, [channelIdHex], categoryId);
}

/** Renames a category. Without `categoryId`, moves the channels to a new category with this name. */
export async function nameCategory(
  access: CommunityAccess,
  input: { readonly channelIds: readonly ChannelId[]; readonly categoryId?: Hex64; readonly name: string },
): Promise<void> {
  const { categoryId: idHex, channelIds, name } = input;
  const { rankedRoster } = await newestControlState(access.community);
  if (rankedRoster && idHex) {
    await renameCategory(access, { idHex, name });
    return;
  }
  const preview = ({ state }: EditBasis) => {
    const newId = newEntityId();
    return channelIds.reduce((after, id) => withCategoryRules(after, access.user.pubkey, id, newId), state);
  };
  await askAndChange(access, preview, async () => {
    const category = rankedRoster ? await createCategory(access, { name }) : name;
    for (const channelIdHex of channelIds) await fileChannel(access, { channelIdHex, category });
  });
}

/** Finds a category by id or name. Ignores deleted ones. */
export function resolveCategoryId({ categories }: ControlState, text = ''): Hex64 | undefined {
  const live = [...(categories?.values() ?? [])].filter(({ deleted }) => !deleted);
  const found =
    live.find(({ idHex }) => idHex === text.toLowerCase()) ?? live.find(({ name }) => name && name === text.trim());
  return found?.idHex;
}

export function withCategory(metadata: ChannelMetadata, categoryId: Hex64 | undefined): ChannelMetadata {
  const { category: _, ...rest } = metadata;
  return { ...(rest as ChannelMetadata), ...(categoryId && { category: categoryId }) };
}

/** The permissions after the channel has been moved to the category. */
export function withCategoryRules(
  state: ControlState,
  mover: Pubkey,
  channelId: ChannelId,
  categoryId: Hex64 | undefined,
): ControlState {
  const { ownerHex, rankedRoster, roster } = state;
  if (!rankedRoster || !categoryId || isSettled(state, channelId, categoryId) || hasOwnRules(state, channelId)) {
    return state;
  }
  const scopes = [channelId, categoryId, roster.syncs?.get(channelId) ?? channelId];
  const maySync = mayWriteChannelSync(roster, ownerHex, mover, scopes, () => 0n);
  return maySync ? withSync(state, channelId, categoryId) : state;
}

/** Whether the category's permissions can't apply to the channel, or already do. */
function isSettled({ channels, roster }: ControlState, channelId: ChannelId, categoryId: Hex64): boolean {
  const channel = channels.get(channelId);
  return !channel || channel.deleted || channel.isPrivate || roster.syncs?.get(channelId) === categoryId;
}

const hasOwnRules = ({ roster }: ControlState, channelId: ChannelId): boolean =>
  roster.overwrites?.some(({ scope }) => scope === channelId) === true;

/** Syncs public channels with the category's permissions, unless they have their own. */
export async function syncChannelsToCategory(
  access: CommunityAccess,
  channelIds: readonly ChannelId[],
  categoryId: Hex64,
): Promise<void> {
  const keeping = await runSerialByKey(access.community.idHex, async () => {
    const state = await newestControlState(access.community);
    const named: string[] = [];
    for (const channelId of channelIds) {
      if (isSettled(state, channelId, categoryId)) continue;
      if (hasOwnRules(state, channelId) || !(await syncChannel(access, channelId, categoryId))) {
        named.push(`#${state.channels.get(channelId)?.name}`);
      }
    }
    return named;
  });
  for (const channelId of channelIds) forgetMove(access, channelId);
  if (keeping.length === 0) return;
  toast({
    title: translate(TEXTS.keptOwnRules, { count: keeping.length, names: formatList(keeping) }),
    description: translate(TEXTS.keptOwnRulesHint),
  });
}
