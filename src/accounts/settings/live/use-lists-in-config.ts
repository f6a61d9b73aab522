import { useEffect, useEffectEvent } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { isNewerThanSynced } from '#src/core/relay/relay-list.ts';
import { useDmRelayList } from '../../lists/dm-relays/use-dm-relay-list.ts';
import { useBlossomServerList } from '../../lists/media-servers/use-blossom-server-list.ts';
import { useSearchRelayList } from '../../lists/search-relays/use-search-relay-list.ts';
import { takeRelayEdition } from './relay-choices.ts';

/** Copies the lists that the account publishes for all its apps to the settings. */
export function useListsInConfig(): void {
  const { updateConfig } = useAppContext();
  const media = useBlossomServerList();
  const search = useSearchRelayList();
  const dms = useDmRelayList();

  const takeMediaServers = useEffectEvent(() => {
    const { event, servers } = media;
    if (!event) return;
    updateConfig((config) =>
      isNewerThanSynced(event, config.blossomServerMetadata)
        ? { ...config, blossomServerMetadata: { servers, updatedAt: event.created_at, eventId: event.id } }
        : config,
    );
  });
  const takeSearchRelays = useEffectEvent(() => {
    if (search.event && takeRelayEdition(search.event))
      updateConfig((config) => ({ ...config, searchRelays: search.relays }));
  });
  const takeDmRelays = useEffectEvent(() => {
    if (dms.event && takeRelayEdition(dms.event)) updateConfig((config) => ({ ...config, dmRelays: dms.relays }));
  });

  const [mediaId, searchId, dmsId] = [
    media.event?.id,
    search.decryptFailed ? undefined : search.event?.id,
    dms.event?.id,
  ];
  useEffect(() => {
    if (mediaId) takeMediaServers();
  }, [mediaId]);
  useEffect(() => {
    if (searchId) takeSearchRelays();
  }, [searchId]);
  useEffect(() => {
    if (dmsId) takeDmRelays();
  }, [dmsId]);
}
