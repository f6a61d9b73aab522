import { useContext } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { parseStoredDefinitions } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, CommunityChannel, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { foldOnce } from '#src/community/view/fold-once.ts';
import { publishAppData } from '../app-data/publish-app-data.ts';
import { useAppData } from '../app-data/use-app-data.ts';
import { judgePlaces } from '../shared-place.ts';
import { type Definition, foldDefinitions, isValidDefinition, type SharedDefinition } from './fold-definitions.ts';
import { fitsIntoSettings, withDefinition } from './own-definitions.ts';

const TEXTS = messageDescriptorMap({
  failed: { id: 'definitions.failed', defaultMessage: 'Could not save the definition.' },
  full: {
    id: 'definitions.full',
    defaultMessage: 'There is no room for more definitions of your own. Shorten this one, or delete others.',
  },
});

const NONE: readonly SharedDefinition[] = [];

export interface DefinitionPlace {
  readonly dialogId?: string | undefined;
  readonly channelId?: ChannelId | undefined;
}

export interface Definitions {
  /** The user's own definitions first, then those that members share here. */
  readonly entries: readonly Definition[];
  readonly canWriteForAll: boolean;
  /** Rejects with a message for the user. */
  readonly save: (definition: Omit<Definition, 'author' | 'version'>, isDeleted?: boolean) => Promise<void>;
}

/** All shared definitions of the community, its channels and its dialogs. */
function useSharedDefinitions(isAwaited = false) {
  const { channels, community, control, members } = useCommunityPage();
  const { mutedPubkeys } = useContext(MuteListContext);
  const { entries, ...history } = useAppData(community, APP_DATA.definitions, isAwaited);
  const all = community && control ? foldAll(entries, community, channels, control, members) : NONE;
  const shared = all.filter(({ definition }) => !mutedPubkeys.has(definition.author));
  return { ...history, isReady: history.isReady && control !== undefined, shared };
}

export interface CommunityDefinitions {
  /** `undefined` until the number is known. */
  readonly count: number | undefined;
  /** The definitions added between two times in milliseconds, newest first. */
  readonly added: (fromMs: number, toMs: number) => readonly SharedDefinition[] | undefined;
  /** The number of relays that couldn't be read completely. */
  readonly failures: number;
}

/** The glossary for the whole community. */
export function useCommunityDefinitions(): CommunityDefinitions {
  const { failures, isLoading, isReady, shared } = useSharedDefinitions(true);
  const forAll = shared.filter(({ definition }) => definition.scope === 'community');
  const isKnown = isReady && (!isLoading || forAll.length > 0);
  return {
    count: isKnown ? forAll.length : undefined,
    added: (fromMs, toMs) =>
      isKnown
        ? forAll.filter(({ firstMs }) => firstMs >= fromMs && firstMs <= toMs).sort((a, b) => b.firstMs - a.firstMs)
        : undefined,
    failures,
  };
}

/** The definitions that apply to the open channel or dialog. */
export function useDefinitions({ channelId, dialogId }: DefinitionPlace): Definitions {
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const { channels, community, control } = useCommunityPage();
  const { updateConfig, getConfig } = useAppContext();
  const stored = useSetting('definitions');
  const { shared } = useSharedDefinitions();
  const me = user?.pubkey;
  const canWriteForAll = control !== undefined && me !== undefined && mayWriteForAll(control, me);
  const isHere = ({ channelId: channel, dialogId: dialog, scope }: Definition) =>
    scope === 'community' || (scope === 'dialog' ? dialog === dialogId : channel === channelId);

  return {
    entries: [
      ...(parseStoredDefinitions(stored, me) as readonly unknown[]).filter(isValidDefinition),
      ...shared.map(({ definition }) => definition).filter(isHere),
    ],
    canWriteForAll,
    async save(input, isDeleted = false) {
      const definition = { ...input, author: me, version: crypto.randomUUID() };
      if (!isValidDefinition(definition)) throw new Error(translate(TEXTS.failed));
      if (definition.scope === 'personal') {
        const change = (texts: readonly string[]) => withDefinition(texts, definition, isDeleted);
        const config = getConfig();
        const isFit = isDeleted || fitsIntoSettings({ ...config, definitions: change(config.definitions) });
        if (!isFit) throw new Error(translate(TEXTS.full));
        updateConfig((now) => ({ ...now, definitions: change(now.definitions) }));
        return;
      }
      const isAllowed =
        community && user && control && !control.banned.has(user.pubkey) && mayShare(definition, channels, control);
      if (!isAllowed) throw new Error(translate(TEXTS.failed));
      const entry = { definition, ...(isDeleted && { deleted: true }) };
      if (!(await publishAppData({ community, pool, user }, APP_DATA.definitions, entry))) {
        throw new Error(translate(TEXTS.failed));
      }
    },
  };
}

function mayShare(
  { author, channelId, scope }: Definition,
  channels: readonly CommunityChannel[],
  control: ControlState,
): boolean {
  if (scope === 'community') return mayWriteForAll(control, author);
  return scope !== 'channel' || judgePlaces(channels, control)(channelId ?? '') === 'shared';
}

const mayWriteForAll = ({ ownerHex, roster }: ControlState, author: Pubkey): boolean =>
  hasCommunityPermission(roster, author, ownerHex, PERMISSIONS.MANAGE_MESSAGES);

const foldAll = foldOnce(
  (
    entries: readonly PlainRumor[],
    { idHex, owner }: Community,
    channels: readonly CommunityChannel[],
    control: ControlState,
    members: readonly Pubkey[],
  ): readonly SharedDefinition[] => {
    const current = new Set([...members, owner]);
    const judge = judgePlaces(channels, control);
    return foldDefinitions(entries, {
      communityId: idHex,
      isMember: (author) => current.has(author) && !control.banned.has(author),
      mayWriteForAll: (author) => mayWriteForAll(control, author),
      isOpenChannel: (channelId) => judge(channelId) === 'shared',
    });
  },
);
