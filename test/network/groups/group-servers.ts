// Two servers that share a port: a relay with groups that users join, and a team's workspace.
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { MediaServer } from '../media-server.ts';
import { MemoryRelay, type TestRelay } from '../relay.ts';
import { fixedBytes, memberNamed, type MemberName } from '../seed-members.ts';
import type { VoiceServers } from '../voice.ts';
import { startGroupCalls } from './group-calls.ts';
import { GroupRules, nowSecs, type RelayRole } from './group-rules.ts';
import { LADDER_CODE, seedGroups } from './seed-groups.ts';
import { PEOPLE, seedWorkspace } from './seed-workspace.ts';
import { drawPictureOf } from './write-talk.ts';
import { makeWorkspacePages } from './workspace-pages.ts';
import { type JoinPolicy, WorkspaceRules } from './workspace-rules.ts';

export interface GroupServersInfo {
  /** The relay with the groups. */
  readonly relay: string;
  /** Needed for joining the closed group "ladder-crew". */
  readonly inviteCode: string;
  readonly workspace: string;
  /** The invite link of the workspace. Users have to accept its terms first. */
  readonly workspaceInvite: string;
}

/**
 * What a test gets back: the addresses to connect to, and the live relays and rule objects behind
 * them. The servers keep running until close() is called.
 */
export interface GroupServers {
  readonly info: GroupServersInfo;
  readonly relay: TestRelay;
  readonly groups: GroupRules;
  readonly workspace: TestRelay;
  readonly workspaceRules: WorkspaceRules;
  /** The lists by which some accounts find both servers. */
  readonly accountLists: readonly NostrEvent[];
  /**
   * Ends the calls, both relays and the shared HTTP server. It resolves once the port is free
   * again.
   */
  close(): Promise<void>;
}

export const GROUP_RELAY_KEY = fixedBytes('relay of the groups');
export const WORKSPACE_KEY = fixedBytes('workspace');
const GROUPS_PATH = '/groups';
const WORKSPACE_CODE = 'all-hands';
const POLICY: JoinPolicy = {
  version: '3',
  terms_markdown: '# House rules\n\nPut tools back. Label your lunch. Nobody saws after ten.',
  privacy_markdown: '# What we know of you\n\nYour name, your messages and how you take your tea.',
  age_attestation_required: true,
};

/** Alice, Bob and the owner have both servers in their lists. */
const LISTED: Readonly<Partial<Record<MemberName, readonly string[]>>> = {
  owner: ['quayside', 'ladder-crew', 'spare-keys', 'night-watch', 'tide-tables', 'cloud-sightings'],
  alice: ['quayside', 'ladder-crew', 'spare-keys', 'night-watch', 'tide-tables', 'cloud-sightings'],
  bob: ['quayside', 'spare-keys', 'night-watch', 'cloud-sightings'],
};

/**
 * What the caller has to start beforehand. Neither server is closed by close(), they stay with the
 * caller.
 */
interface Surroundings {
  readonly media: MediaServer;
  /** If undefined, groups have no calls. */
  readonly voice?: VoiceServers | undefined;
}

export async function startGroupServers({ media, voice }: Surroundings): Promise<GroupServers> {
  // One HTTP server serves both relays, and placeOf picks the one that answers. It reads relay and
  // workspace, which are assigned further down. That works because nothing is awaited after the
  // listening step, so no request is handled before the whole setup is done.
  const http = createServer((request, response) => placeOf(request).answerHttp(request, response));
  http.on('upgrade', (request, socket, head) => placeOf(request).answerUpgrade(request, socket, head));
  // Port 0 makes the system choose a free port, so several networks can run side by side. The port
  // is known only once the server listens, and the URLs below are built from it. If binding fails,
  // the start rejects.
  await new Promise<void>((resolve, reject) => http.once('error', reject).listen(0, '127.0.0.1', resolve));
  const iconOf = (name: string) => media.put(drawPictureOf(name), 'image/png', memberNamed('owner').pubkey);
  // Has no scheme, so that the code below can put http: in front of it.
  const address = `//localhost:${(http.address() as AddressInfo).port}`;

  // The groups live under a path and the workspace at the root, which is the split that placeOf
  // makes.
  const relay = new MemoryRelay({}, address + GROUPS_PATH);
  const staff = new Map<string, RelayRole>([[memberNamed('alice').pubkey, 'admin']]);
  const groups = new GroupRules(relay, {
    secretKey: GROUP_RELAY_KEY,
    people: staff,
    about: { name: 'Harbour Mast', description: 'Groups for people who look at water.', icon: iconOf('mast') },
  });
  // The rules take the relay in their constructor, so the link back can only be set afterwards.
  // The workspace is wired in the same way.
  relay.rules = groups;

  const workspace = new MemoryRelay({ login: 'everyone' }, address);
  const workspaceRules = new WorkspaceRules(workspace, {
    secretKey: WORKSPACE_KEY,
    people: PEOPLE,
    about: {
      name: 'The Boat Shed',
      description: 'One boat, nine people, many opinions.',
      icon: iconOf('boat'),
      software: 'https://git.example/block/velk',
      version: '0.9.2',
    },
  });
  workspaceRules.codes.add(WORKSPACE_CODE);
  workspace.rules = workspaceRules;

  const pages = makeWorkspacePages(workspaceRules, `http:${address}`);
  // Without voice this and workspaceCalls stay undefined. The optional calls below then answer
  // false, and close() skips them.
  const groupCalls = voice && startGroupCalls(groups, `http:${address}${GROUPS_PATH}`, voice);
  const workspaceCalls = voice && startGroupCalls(workspaceRules.groups, `http:${address}`, voice);
  groups.answerHttp = (...request) => groupCalls?.answer(...request) ?? false;
  // The pages are asked first, and the calls see a request only if the pages return false. A route
  // that both knew would go to the pages.
  workspaceRules.answerHttp = (...request) => pages.answer(...request) || (workspaceCalls?.answer(...request) ?? false);

  seedGroups({ relay, rules: groups, media });
  seedWorkspace({ relay: workspace, rules: workspaceRules, media, putPicture: pages.putPicture });
  // No await separates this from the seeding above, so no client meets the workspace without its
  // terms.
  workspaceRules.policy = POLICY;

  /** Finds the relay for a request, and removes the relay's own path from the URL. */
  function placeOf(request: IncomingMessage): MemoryRelay {
    const { url = '/' } = request;
    // The slash in the test matters: a path such as /groups-old goes to the workspace.
    if (url !== GROUPS_PATH && !url.startsWith(`${GROUPS_PATH}/`)) return workspace;
    // /groups/info becomes /info, and a bare /groups becomes /. As the request itself is changed,
    // placeOf may run only once for each request: a second call would see /info and choose the
    // workspace.
    request.url = url.slice(GROUPS_PATH.length) || '/';
    return relay;
  }

  return {
    info: {
      relay: relay.url,
      inviteCode: LADDER_CODE,
      workspace: workspace.url,
      workspaceInvite: `http:${address}/invite/${WORKSPACE_CODE}`,
    },
    relay,
    groups,
    workspace,
    workspaceRules,
    accountLists: Object.entries(LISTED).map(([name, ids]) =>
      memberNamed(name as MemberName).sign({
        kind: 10_009,
        created_at: nowSecs() - 86_400,
        content: '',
        tags: [['r', relay.url], ['r', workspace.url], ...ids.map((id) => ['group', id, relay.url])],
      }),
    ),
    async close() {
      groupCalls?.close();
      workspaceCalls?.close();
      // The HTTP server comes last. Its close() waits for open connections, so idle ones are cut
      // first, but closeAllConnections() does not reach upgraded sockets.
      await Promise.all([relay.close(), workspace.close()]);
      http.closeAllConnections();
      await new Promise((resolve) => http.close(resolve));
    },
  };
}
