import { useState } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { dmRelaysOf, RELAY_SETTINGS, type RelaySettings } from '#src/core/config/account-relays.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { DEFAULT_DM_RELAYS } from '#src/core/config/relays.ts';
import { useSetting, useSettings } from '#src/core/config/use-setting.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { dmInboxNoticeKey } from '#src/core/names/storage-keys.ts';
import { useDmRelayList } from '#src/accounts/lists/dm-relays/use-dm-relay-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useHasNip44Signer } from '../../inbox/use-dm17-context.ts';

/** The relays for private messages of an account that has never chosen any. */
const defaultDmInboxRelays = (settings: RelaySettings): RelayUrl[] =>
  normalizeRelayList([...dmRelaysOf(settings), ...DEFAULT_DM_RELAYS]);

/**
 * Other apps deliver messages to the relays that the account has published. Checks whether it has published any, and
 * offers to do so.
 */
export function useDmInboxSetup() {
  const self = useCurrentUser().user?.pubkey;
  const isAble = useHasNip44Signer();
  const { updateConfig } = useAppContext();
  const isOff = useSetting('dmsDisabled');
  const settings = useSettings(RELAY_SETTINGS);
  const list = useDmRelayList();
  const [isDismissed, setDismissed] = useState(() => self !== undefined && readLocal(dmInboxNoticeKey(self)) !== null);
  const [isPublishing, setPublishing] = useState(false);
  return {
    /** True when a list is needed, and every relay of the account has answered without one. */
    isMissing: isAble && !isOff && list.isReady && !list.hasList,
    isDismissed,
    isPublishing,
    async publish(): Promise<readonly RelayUrl[]> {
      const relays = defaultDmInboxRelays(settings);
      setPublishing(true);
      try {
        await list.publish(relays);
      } finally {
        setPublishing(false);
      }
      updateConfig((config) => ({ ...config, dmRelays: relays }));
      return relays;
    },
    dismiss(): void {
      setDismissed(true);
      if (self) writeLocal(dmInboxNoticeKey(self), '1');
    },
  };
}
