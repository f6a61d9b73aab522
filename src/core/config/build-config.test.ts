import { afterEach, beforeEach, expect, test, vi } from 'vitest';

beforeEach(() => vi.resetModules());
afterEach(() => vi.unstubAllGlobals());

async function load<Module>(env: unknown, module: () => Promise<Module>): Promise<Module> {
  vi.stubGlobal('ENV', env);
  return module();
}
const settings = () => import('./build-config.ts');
const relays = () => import('./relays.ts');
const push = () => import('./push-service.ts');

test('getBuildConfig uses texts from ENV, also empty ones, and the defaults for other values', async () => {
  const { getBuildConfig } = await load({ APP_NAME: 5, RELAYS: '', KLIPY_API_KEY: 'k' }, settings);
  expect(['APP_NAME', 'RELAYS', 'KLIPY_API_KEY', 'BLOSSOM_SERVERS'].map((key) => getBuildConfig(key as never))).toEqual(
    ['OSTREL', '', 'k', undefined],
  );
  vi.stubGlobal('ENV', null);
  expect(getBuildConfig('APP_ID')).toBe('app.ostrel');
});

test('empty names and invalid flags, keys and ids fall back to the defaults', async () => {
  const key = 'A'.repeat(64);
  const config = await load(
    {
      APP_NAME: '',
      APP_ID: '',
      DEFAULT_RNNOISE: 'yes',
      DEFAULT_AUTO_GAIN_CONTROL: '1',
      RELEASE_AUTHORS: `x, ${key} ,`,
      MAIN_CHANNEL_ID: 'x',
      OSTREL_COMMUNITY_ID: '',
    },
    settings,
  );
  expect(config).toMatchObject({
    APP_NAME: 'OSTREL',
    APP_ID: 'sarvik',
    DEFAULT_RNNOISE: true,
    DEFAULT_AUTO_GAIN_CONTROL: true,
    RELEASE_AUTHORS: [key.toLowerCase()],
    CONFIGURED_COMMUNITY_ID: undefined,
  });
  expect(config.MAIN_CHANNEL_ID).toMatch(/^[0-9a-f]{64}$/);
  expect(config.isConfiguredCommunity('')).toBe(false);
});

test('the built-in application form applies only to the built-in community', async () => {
  const { getBuildConfig } = await load({}, settings);
  expect(getBuildConfig('OSTREL_APPLY')).toMatch(/^naddr1/);
  vi.stubGlobal('ENV', { OSTREL_COMMUNITY_ID: 'ab'.repeat(32) });
  expect(getBuildConfig('OSTREL_APPLY')).toBeUndefined();
});

test('"none" disables a setting, and an empty text keeps the default', async () => {
  const off = { SANDBOX_DOMAIN: 'none', NOSTR_PUSH2_PUBKEY: 'none', NOSTR_PUSH2_RELAYS: 'none' };
  expect((await load(off, settings)).SANDBOX_DOMAIN).toBe('');
  expect(await push()).toMatchObject({ PUSH2_PUBKEY: undefined, PUSH2_RELAYS: [] });
  vi.resetModules();
  const empty = Object.fromEntries(Object.keys(off).map((key) => [key, '']));
  expect((await load(empty, settings)).SANDBOX_DOMAIN).not.toBe('');
  expect((await push()).isPush2Configured()).toBe(true);
});

test.each([
  ['a template', 'https://p.example/?u={url}&again={url}', 'https://p.example/?u=a%26b&again=a%26b'],
  ['a prefix', 'https://p.example/', 'https://p.example/a%26b'],
  ['nothing', '', undefined],
])('linkPreviewUrl fills %s', async (_, endpoint, expected) => {
  const { linkPreviewUrl } = await load({ LINK_PREVIEW_ENDPOINT: endpoint }, settings);
  expect(linkPreviewUrl('a&b')).toBe(expected);
});

test.each([
  [undefined, null],
  ['ftp://portal.example', null],
  [' https://portal.example/base// ', 'https://portal.example/base/new'],
])('bridgePortalUrl accepts only a web address as the portal: %j', async (portal, expected) => {
  const { bridgePortalUrl } = await load({ BRIDGE_PORTAL_URL: portal }, settings);
  expect(bridgePortalUrl('/new')).toBe(expected);
});

test('a deployment with its own relays uses only these', async () => {
  const own = ['wss://own.example', 'ws://localhost:1'];
  const lists = await load({ RELAYS: 'own.example, https://no.example,localhost:1' }, relays);
  expect(lists).toMatchObject({
    DEFAULT_APP_RELAYS: own,
    DEFAULT_SEARCH_RELAYS: own,
    DEFAULT_DM_RELAYS: [],
    GIT_INDEX_RELAY: '',
  });
  expect(lists.DEFAULT_RELAYS).toHaveLength(4);
});

test('a deployment with its own relays can set a repository index', async () => {
  const lists = await load({ RELAYS: 'own.example', GIT_INDEX_RELAY: 'git.example' }, relays);
  expect(lists.GIT_INDEX_RELAY).toBe('wss://git.example');
});

test('a deployment without relays uses the built-in ones, in a separate order for each purpose', async () => {
  const lists = await load({ RELAYS: '' }, relays);
  const [first, second, third, fourth] = lists.DEFAULT_RELAYS;
  expect(lists.DEFAULT_COMMUNITY_RELAYS).toEqual([first, second, third, fourth]);
  expect(lists.DEFAULT_APP_RELAYS).toEqual([third, fourth, first, second]);
  expect(lists.isGitIndexRelay(`${lists.GIT_INDEX_RELAY.toUpperCase()}/`)).toBe(true);
});

const NPUB = 'npub180cvv07tjdrrgpa0j7j7tmnyl2yr6yr7l8j4s3evf6u64th6gkwsyjh6w6';
const NPUB_KEY = '3bf0c63fcb93463407af97a5e5ee64fa883d107ef9e558472c4eb9aaaefa459d';
test.each([
  [` ${NPUB_KEY.toUpperCase()} `, NPUB_KEY],
  [NPUB, NPUB_KEY],
  ['npub1nonsense', undefined],
  ['nonsense', undefined],
])('PUSH2_PUBKEY is set only by a valid key: %j', async (setting, expected) => {
  const service = await load({ NOSTR_PUSH2_PUBKEY: setting }, push);
  expect(service.PUSH2_PUBKEY).toBe(expected);
  expect(service.isPush2Configured()).toBe(expected !== undefined);
});

test('the built-in settings are valid', async () => {
  const deployment = await import('./deployment.ts');
  const { DEFAULT_RELAYS } = await load(undefined, relays);
  const { normalizeRelayUrl } = await import('./relay-url.ts');
  const { decode } = await import('nostr-tools/nip19');
  expect(DEFAULT_RELAYS.map(normalizeRelayUrl)).toEqual(DEFAULT_RELAYS);
  expect(decode(deployment.COMMUNITY_APPLICATION_FORM).type).toBe('naddr');
  expect((await push()).isPush2Configured()).toBe(true);
});
