import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { act } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { nowSeconds } from '#src/core/clock.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { hasUntakenEvents } from '#src/core/publish/outbox.ts';
import { NostrProvider, useNostr } from '#src/core/relay/nostr-provider.tsx';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { EventStoreProvider, useEventStore } from '#src/core/store/use-event-store.tsx';
import { until } from '#src/core/until.fixture.ts';
import {
  pubkey as me,
  startAccountNetwork,
  user,
  type AccountNetwork,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import type { GroupListAction } from '#src/accounts/lists/groups/group-list.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import type { CalendarEventInput } from '#src/chat/timeline/fold/types.ts';
import {
  GROUP_RELAY_KEY,
  startGroupServers,
  WORKSPACE_KEY,
  type GroupServers,
} from '../../../test/network/groups/group-servers.ts';
import { NEW_GROUP } from '../../../test/network/groups/group-rules.ts';
import { startMediaServer, type MediaServer } from '../../../test/network/media-server.ts';
import type { TestRelay } from '../../../test/network/relay.ts';
import { memberNamed, type MemberName } from '../../../test/network/seed-members.ts';
import { foldRelayInbox, mentionsFilter } from '../model/relay-inbox.ts';
import { finishNewGroups, noteNewGroup } from './new-groups.ts';
import { useCreateGroup } from './use-create-group.ts';
import { useGroupCalendar } from './use-group-calendar.ts';
import { useGroupModeration } from './use-group-moderation.ts';
import { useGroupReports } from './use-group-reports.ts';
import { useGroup } from './use-group.ts';
import { useJoinNip29Group, useLeaveNip29Group, useNip29Membership } from './use-group-membership.ts';
import { useRelayEvents } from './use-relay-events.ts';
import { useRelayGroups } from './use-relay-groups.ts';
import { useNewGroups } from '../server/use-new-groups.ts';
import { useVelkDms, useVelkDmVisibility } from './use-velk-dms.ts';

const relaySecret = generateSecretKey();
const relayKey = getPublicKey(relaySecret) as Pubkey;
const strangerSecret = generateSecretKey();
const ben = 'b'.repeat(64) as Pubkey;

let network: AccountNetwork;
let relay: TestRelay;
let roots: Root[];
let queryClient: QueryClient;
/** The relay's information document; without it, requests fail. */
let info: { readonly self?: string } | undefined;

beforeEach(async () => {
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('fetch', async () => {
    if (!info) throw new Error('offline');
    return Response.json(info);
  });
  info = { self: relayKey };
  network = await startAccountNetwork();
  [relay] = network.relays;
  await network.openDevice();
  queryClient = new QueryClient();
  roots = [];
});
afterEach(async () => {
  await reopen();
  await network.close();
  vi.unstubAllGlobals();
});

/** Mounts a screen that calls the hook. `current` is the hook's last result. */
async function show<Value>(useValue: () => Value, account = user) {
  const root = createRoot(document.createElement('div'));
  roots.push(root);
  const shown: { current: Value | undefined } = { current: undefined };
  function Screen() {
    shown.current = useValue();
    return null;
  }
  const urls = network.relays.map(({ url }) => url);
  const relaySets = { poolReadRelays: urls, preferredReadRelays: urls, poolWriteRelays: urls, poolSearchRelays: urls };
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <AppContext value={settingsOf({ appRelays: urls })}>
          <EventStoreProvider>
            <CurrentUserContext value={{ user: account, users: [account] }}>
              <NostrProvider relaySets={relaySets as never} account={{ ...account, isLocalKey: true }}>
                <Screen />
              </NostrProvider>
            </CurrentUserContext>
          </EventStoreProvider>
        </AppContext>
      </QueryClientProvider>,
    ),
  );
  return shown as { readonly current: Value };
}

/** Simulates a restart of the app. */
async function reopen() {
  await act(async () => {
    for (const root of roots.splice(0)) root.unmount();
  });
  queryClient = new QueryClient();
}

let lastSecs = 0;
/** An event about a group, as its relay signs it. Each is dated after the previous one. */
function state(kind: number, tags: string[][], secret = relaySecret): NostrEvent {
  lastSecs = Math.max(lastSecs + 1, nowSeconds() - 1_000);
  return signWithSecretKey({ kind, tags, content: '', created_at: lastSecs }, secret, getPublicKey(secret) as Pubkey);
}
const described = (id: string, name: string, ...tags: string[][]) => state(39000, [['d', id], ['name', name], ...tags]);
const sent = (kind: number) => relay.events.filter((event) => event.kind === kind);

test('useGroup keeps cached group data if the relay returns only a part or is down', async () => {
  relay.add(
    described('g', 'Cooks'),
    state(39001, [
      ['d', 'g'],
      ['p', ben, 'admin'],
    ]),
    state(39002, [
      ['d', 'g'],
      ['p', me],
    ]),
  );
  const group = await show(() => useGroup(relay.url, 'g'));
  const whole = { group: { name: 'Cooks' }, admins: [{ pubkey: ben }], members: [me] };
  await until(() => expect(group.current).toMatchObject({ data: whole, isLoading: false }));

  relay.clear();
  relay.add(
    state(39002, [
      ['d', 'g'],
      ['p', me],
      ['p', ben],
    ]),
  );
  await act(() => queryClient.invalidateQueries());
  await until(() => expect(group.current.data).toMatchObject({ ...whole, members: [me, ben] }));

  await reopen();
  relay.script({ down: true });
  const later = await show(() => useGroup(relay.url, 'g'));
  await until(() => expect(later.current.data).toMatchObject({ ...whole, members: [me, ben] }));
});

test('useGroup returns no group after its deletion, although it is cached', async () => {
  relay.add(described('g', 'Cooks'));
  const group = await show(() => useGroup(relay.url, 'g'));
  await until(() => expect(group.current.data?.group?.name).toBe('Cooks'));
  relay.clear();
  relay.add(state(9008, [['h', 'g']], strangerSecret));
  await act(() => queryClient.invalidateQueries());
  await until(() => expect(group.current.data).toMatchObject({ group: undefined, members: [] }));
});

test('useGroupCalendar ignores an event dated far in the future', async () => {
  const party = (id: string, created_at: number) => {
    const tags = [`d ${id}`, `title ${id}`, 'h g', 'start 2030-01-02'].map((tag) => tag.split(' '));
    const event = { kind: 31922, content: '', created_at, tags };
    return signWithSecretKey(event, strangerSecret, getPublicKey(strangerSecret) as Pubkey);
  };
  relay.add(party('soon', nowSeconds()), party('never', 9e12));
  const calendar = await show(() => useGroupCalendar(relay.url, 'g', true));
  await until(() => expect(calendar.current.events.map(({ identifier }) => identifier)).toEqual(['soon']));
});

test('useGroup replaces cached metadata with the relay’s latest, even if the cached one is dated later', async () => {
  const group = await show(() => useGroup(relay.url, 'g'));
  const says = async (name: string, event: NostrEvent) => {
    relay.clear();
    relay.add(event);
    await act(() => queryClient.invalidateQueries());
    await until(() => expect(group.current.data?.group?.name).toBe(name));
  };
  await says('Cooks', described('g', 'Cooks'));
  const { id: _id, sig: _sig, ...early } = described('g', 'Early');
  await says('Early', signWithSecretKey({ ...early, created_at: nowSeconds() + 1e7 }, relaySecret, relayKey));
  await says('Bakers', described('g', 'Bakers'));
  const store = await getEventStore();
  await vi.waitFor(async () => {
    const kept = await store.query([{ kinds: [39000] }], { relay: relay.url });
    expect(kept.map(({ tags }) => tags[1])).toEqual([['name', 'Bakers']]);
  });
});

test('a report in a group is published only to the group’s relay', async () => {
  const reports = await show(() => useGroupReports(relay.url, 'g'));
  const target = { pubkey: ben, eventId: 'e'.repeat(64) };
  await act(() => reports.current.sendReport({ target, reason: 'spam', comment: 'Again' }));
  const ofAll = network.relays.map(({ events }) =>
    events.filter(({ kind }) => kind === 1984).map(({ tags }) => tags[0]),
  );
  expect(ofAll).toEqual([[['h', 'g']], ...network.relays.slice(1).map(() => [])]);
});

test('a mention deleted by its author disappears, although it is cached', async () => {
  const to = ['h', 'g'];
  const mention = state(9, [to, ['p', me]], strangerSecret);
  relay.add(mention);
  const question = { relay: relay.url, filter: mentionsFilter(me), withDeletions: true, freshMs: 0 };
  const found = await show(() => useRelayEvents({ ...question, queryKey: ['mentions'] }).data ?? []);
  const reader = { me, groupIds: ['g'], mutedPubkeys: new Set<string>(), lastReadSecs: () => 0 };
  const ids = () => foldRelayInbox(found.current, reader).items.map(({ event }) => event.id);
  await until(() => expect(ids()).toEqual([mention.id]));
  const store = await getEventStore();
  await store.event(state(5, [to, ['e', mention.id]], strangerSecret), { relay: relay.url });
  relay.clear();
  await act(() => queryClient.invalidateQueries());
  await until(() => expect(ids()).toEqual([]));
});

test('an admin list signed by a stranger is ignored once the relay’s key is known', async () => {
  relay.add(
    state(39001, [
      ['d', 'g'],
      ['p', ben, 'admin'],
    ]),
  );
  relay.add(
    state(
      39001,
      [
        ['d', 'g'],
        ['p', getPublicKey(strangerSecret), 'admin'],
      ],
      strangerSecret,
    ),
  );
  info = undefined;
  const group = await show(() => useGroup(relay.url, 'g'));
  // Until the relay's key is known, events of any author are accepted.
  await until(() => expect(group.current.data?.admins).toHaveLength(1));
  info = { self: relayKey };
  await act(() => queryClient.invalidateQueries({ queryKey: ['relay-info'] }));
  await until(() => expect(group.current.data?.admins).toEqual([{ pubkey: ben, roles: ['admin'] }]));
});

describe('with group servers', () => {
  let media: MediaServer;
  let servers: GroupServers;
  beforeEach(async () => {
    media = await startMediaServer();
    servers = await startGroupServers({ media });
  });
  afterEach(async () => {
    await reopen();
    await servers.close();
    await media.close();
  });
  const as = (name: MemberName): SignedInUser => {
    const { pubkey, secretKey } = memberNamed(name);
    return { method: 'nsec', pubkey, signer: new SecretKeySigner(secretKey) };
  };

  test('concurrent metadata edits by two admins are merged', async () => {
    info = { self: getPublicKey(GROUP_RELAY_KEY) };
    const { groups, relay: groupRelay } = servers;
    const [alice, greta] = [as('alice'), as('greta')];
    const members = new Map([[greta.pubkey, ['admin']]]);
    groups.found({ ...NEW_GROUP, id: 'g', tags: [['name', 'Cooks'], ['about', 'Food'], ['livekit']], members });
    const first = await show(() => useGroupModeration(groupRelay.url, 'g'), alice);
    const second = await show(() => useGroupModeration(groupRelay.url, 'g'), greta);
    const changes = [
      first.current.editMetadata({ patch: { name: 'Chefs', isClosed: true } }),
      second.current.editMetadata({ patch: { about: 'Good food' } }),
    ];
    await act(() => Promise.all(changes));
    const both = [['name', 'Chefs'], ['about', 'Good food'], ['closed'], ['livekit']];
    await until(() => expect(groups.groups.get('g')?.tags).toEqual(expect.arrayContaining(both)));
  });

  test('joining a closed group fails with a reason without an invite code, and succeeds with one', async () => {
    info = { self: getPublicKey(GROUP_RELAY_KEY) };
    const { url } = servers.relay;
    const place = await show(
      () => ({
        join: useJoinNip29Group(url, 'ladder-crew'),
        leave: useLeaveNip29Group(url, 'ladder-crew'),
        membership: useNip29Membership(url, 'ladder-crew'),
        group: useGroup(url, 'ladder-crew').data,
      }),
      as('tomas'),
    );
    const joining = place.current.join({});
    await act(() => expect(joining).rejects.toThrow(/^you need an invite code to join$/));
    expect(place.current.membership.isMember).toBe(false);
    await act(() => place.current.join({ code: servers.info.inviteCode }));
    await until(() => expect(place.current.membership.isMember).toBe(true));
    await until(() => expect(place.current.group?.members).toContain(as('tomas').pubkey));
    await act(() => place.current.join({}));
    await act(() => place.current.leave());
    await until(() => expect(place.current.membership.isMember).toBe(false));
  });

  test('a user removed from a private group is no longer a member, although its member list is hidden', async () => {
    info = { self: getPublicKey(GROUP_RELAY_KEY) };
    const { groups, relay: groupRelay } = servers;
    const [greta, tomas] = [as('greta'), as('tomas')];
    const admins = new Map([[greta.pubkey, ['admin']]]);
    const members = new Map([...admins, [tomas.pubkey, []]]);
    groups.found({ ...NEW_GROUP, id: 'attic', tags: [['name', 'Attic'], ['private']], members });
    const place = await show(
      () => ({
        group: useGroup(groupRelay.url, 'attic').data,
        membership: useNip29Membership(groupRelay.url, 'attic'),
      }),
      tomas,
    );
    await until(() => expect(place.current.group?.members).toContain(tomas.pubkey));
    groups.change('attic', { members: admins });
    const tags = [
      ['h', 'attic'],
      ['p', tomas.pubkey],
    ];
    const removal = { kind: 9001, content: '', created_at: nowSeconds() + 2, tags };
    groupRelay.add(signWithSecretKey(removal, GROUP_RELAY_KEY, getPublicKey(GROUP_RELAY_KEY) as Pubkey));
    await act(() => queryClient.invalidateQueries());
    await until(() => expect(place.current.membership.wasRemoved).toBe(true));
    await until(() => expect(place.current.group).toMatchObject({ group: { name: 'Attic' }, members: [] }));
  });

  test('useVelkDms returns the same conversation when called again for the same user', async () => {
    info = { self: getPublicKey(WORKSPACE_KEY) };
    const place = await show(
      () => ({
        startDm: useVelkDms(servers.workspace.url),
        hidden: useVelkDmVisibility(servers.workspace.url),
        groups: useRelayGroups(servers.workspace.url).data,
        follow: useNewGroups(servers.workspace.url),
      }),
      as('alice'),
    );
    await until(() => expect(place.current.hidden.size).toBe(1));
    const { pubkey } = memberNamed('ines');
    const opening = place.current.startDm(pubkey);
    const id = await act(() => opening);
    await until(() => expect(place.current.groups?.map((group) => group.id)).toContain(id));
    const members = new Map([[as('alice').pubkey, []]]);
    servers.workspaceRules.groups.found({ ...NEW_GROUP, id: 'dry-dock', tags: [['name', 'Dry dock']], members });
    await until(() => expect(place.current.groups?.map((group) => group.id)).toContain('dry-dock'));
    const again = place.current.startDm(pubkey);
    expect(await act(() => again)).toBe(id);
  });
});

test('a request that the relay refuses fails with the relay’s reason and is not sent again', async () => {
  const ownJoins = async () => (await getEventStore()).query([{ kinds: [9021] }], { relay: relay.url });
  relay.script({ refuseEvents: 'restricted: only admins may do this' });
  const hooks = await show(() => ({ ...useGroupModeration(relay.url, 'g'), join: useJoinNip29Group(relay.url, 'g') }));
  const removing = hooks.current.removeUser({ pubkey: ben });
  await act(() => expect(removing).rejects.toThrow(/^only admins may do this$/));
  expect(await hasUntakenEvents()).toBe(false);
  expect(await (await getEventStore()).query([{ kinds: [9001] }], { relay: relay.url })).toEqual([]);

  relay.script({ refuseEvents: 'blocked: an invite is needed' });
  await act(() => expect(hooks.current.join({ code: 'x' })).rejects.toThrow('an invite is needed'));
  relay.script({ refuseEvents: 'duplicate: already a member' });
  await act(() => expect(hooks.current.join({})).resolves.toBeUndefined());
  relay.script({ silent: true });
  const joinsAccepted = await ownJoins();
  const asked = relay.received.length;
  const joining = hooks.current.join({});
  joining.catch(() => {});
  await vi.waitFor(() => expect(relay.received.slice(asked).map(([type]) => type)).toContain('EVENT'));
  // If the page closed now, the next one would neither send the request nor treat it as accepted.
  expect(await ownJoins()).toEqual(joinsAccepted);
  expect(await hasUntakenEvents()).toBe(false);
  await act(() => expect(joining).rejects.toThrow('The server did not answer'));
});

test('an added user is a member until a later removal', async () => {
  const changed = (kind: number) =>
    state(
      kind,
      [
        ['h', 'g'],
        ['p', me],
      ],
      strangerSecret,
    );
  relay.add(changed(9001), changed(9000));
  const membership = await show(() => useNip29Membership(relay.url, 'g'));
  await until(() => expect(membership.current).toMatchObject({ isMember: true, wasRemoved: false }));
  relay.add(changed(9001));
  await act(() => queryClient.invalidateQueries());
  await until(() => expect(membership.current).toMatchObject({ isMember: false, wasRemoved: true }));
});

test('useCreateGroup creates no second group when called again after a failure', async () => {
  const create = await show(() => useCreateGroup(relay.url));
  const group = { groupId: 'g', verify: { relaySelf: relayKey } };
  const first = create.current(group);
  await act(() => expect(first).rejects.toThrow("didn't create the channel"));
  relay.add(described('g', 'g'));
  await act(() => create.current(group));
  expect(sent(9007)).toHaveLength(1);
});

test.each([
  ['publishes the settings if the group still has no name', 'g', 1],
  ['publishes no settings if the group has a name', 'Deckhands', 0],
])('after the page closed too early, finishNewGroups %s', async (_, name, edits) => {
  noteNewGroup({ pubkey: me, relay: relay.url, id: 'g', patch: { name: 'Crew', isPrivate: true } });
  relay.add(described('g', name));
  const changeList = vi.fn<(action: GroupListAction) => Promise<void>>(async () => {});
  const device = await show(() => ({ ...useNostr(), eventStore: useEventStore() }));
  const access = { ...device.current, queryClient, user: user as SignedInUser, changeList };
  await finishNewGroups(access);
  await finishNewGroups(access);
  const settings = sent(9002).map(({ tags }) => tags.filter(([tag]) => tag === 'name' || tag === 'private'));
  expect(settings).toEqual(Array.from({ length: edits }, () => [['name', 'Crew'], ['private']]));
  expect(changeList.mock.calls).toEqual([[{ type: 'add-group', ref: { id: 'g', relay: relay.url } }]]);
});

test('a new group whose settings are refused at the next start is listed, and the user reads why', async () => {
  const toasts: Toast[] = [];
  onTestFinished(presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} }));
  noteNewGroup({ pubkey: me, relay: relay.url, id: 'g', patch: { name: 'Crew', isPrivate: true } });
  relay.add(described('g', 'g'));
  const changeList = vi.fn<(action: GroupListAction) => Promise<void>>(async () => {});
  const device = await show(() => ({ ...useNostr(), eventStore: useEventStore() }));
  const access = { ...device.current, queryClient, user: user as SignedInUser, changeList };
  relay.script({ refuseEvents: 'restricted: only admins may do this' });
  await finishNewGroups(access);
  await finishNewGroups(access);
  const title = 'The server refused the settings of your new channel “Crew”';
  expect(toasts).toMatchObject([{ title, description: 'only admins may do this' }]);
  expect(changeList).toHaveBeenCalledOnce();
});

test('useRelayGroups keeps cached groups if the relay fails, and drops deleted ones', async () => {
  relay.add(described('a', 'Cooks'), described('b', 'Bakers'), state(39000, [['d', 'c']], strangerSecret));
  const names = () => groups.current.data?.map(({ name }) => name);
  let groups = await show(() => useRelayGroups(relay.url));
  await until(() => expect(names()).toEqual(['Bakers', 'Cooks']));

  await reopen();
  relay.script({ closeRequests: 'error: busy', delayMs: 20 });
  groups = await show(() => useRelayGroups(relay.url));
  await until(() => expect(names()).toEqual(['Bakers', 'Cooks']));
  await until(() => expect(groups.current).toMatchObject({ isFetching: false, isError: true }));

  relay.script();
  relay.clear();
  relay.add(described('b', 'Bakery'));
  await act(() => groups.current.refetch());
  await until(() => expect(names()).toEqual(['Bakery']));
});

test('the group calendar stays shown if the relay fails, and a refused RSVP is reverted', async () => {
  const calendar = await show(() => useGroupCalendar(relay.url, 'g', true));
  const party: CalendarEventInput = { identifier: 'party', kind: 31922, title: 'Party', start: '2030-01-02' };
  await act(() => calendar.current.save(party));
  await until(() => expect(calendar.current.events).toMatchObject([party]));
  const [entry] = calendar.current.events;
  const tally = () => calendar.current.rsvpsFor(entry!);

  act(() => calendar.current.setRsvp(entry!, 'accepted'));
  await until(() => expect(sent(31925)).toHaveLength(1));
  await until(() => expect(tally()).toMatchObject({ accepted: [me], mine: 'accepted' }));
  relay.script({ refuseEvents: 'blocked: no', delayMs: 50 });
  act(() => calendar.current.setRsvp(entry!, 'declined'));
  await until(() => expect(tally().mine).toBe('declined'));
  await until(() => expect(tally().mine).toBe('accepted'));

  relay.script({ closeRequests: 'error: busy' });
  await act(() => queryClient.invalidateQueries());
  expect([calendar.current.events.length, tally().mine]).toEqual([1, 'accepted']);

  relay.script();
  await act(() => calendar.current.remove(entry!));
  await until(() => expect(calendar.current.events).toEqual([]));
});
