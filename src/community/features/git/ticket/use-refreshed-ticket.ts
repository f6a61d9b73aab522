import { useEffect, useEffectEvent } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { readAnswers } from '#src/core/wire/git/read-tickets.ts';
import type { TicketView } from '../model/ticket-view.ts';

/** Fetches a ticket's comments from the relays while it is open. */
export function useRefreshedTicket(view: TicketView | undefined, relays: readonly RelayUrl[]): void {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const refresh = useEffectEvent(async (signal: AbortSignal) => {
    if (!view) return;
    const coordinates = new Map([[view.ticket.id, view.repository.coordinate]]);
    const store = await eventStore;
    // If one relay fails, another may still answer.
    await Promise.allSettled(
      relays.map(async (url) => readAnswers({ relay: nostr.asGuest.relay(url), store, signal }, coordinates)),
    );
  });
  const id = view?.ticket.id;
  useEffect(() => {
    const end = new AbortController();
    if (id) void refresh(end.signal);
    return () => end.abort();
  }, [id]);
}
