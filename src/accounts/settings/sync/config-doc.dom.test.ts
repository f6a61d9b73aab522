import { expect, test, vi } from 'vitest';
import { type AppConfig, DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { settingsEditionsKey } from '#src/core/names/storage-keys.ts';
import type { SettingsDocVersion } from '../documents/read-settings-doc.ts';
import { shortId } from '../documents/ancestry.ts';
import { ConfigDoc } from './config-doc.ts';
import { pickDocFields } from './config-fields.ts';

const PUBKEY = 'a'.repeat(64) as Pubkey;
const { absoluteTimestamps: _, ...FORMER } = pickDocFields(DEFAULT_APP_CONFIG, 'metadata');

const version = (name: string, createdAt: number, doc: Partial<AppConfig>, builtOn: readonly string[] = []) =>
  ({
    event: { id: name.repeat(64), created_at: createdAt },
    doc: { ...FORMER, ...doc, builtOn: { at: createdAt, ids: builtOn } },
  }) as unknown as SettingsDocVersion;

/** A device on which an older build has merged an edition, except for a setting that it didn't know. */
function updatedDevice(chosen: Partial<AppConfig> = {}) {
  const log = { editions: [{ id: '1'.repeat(64), createdAt: 100, values: FORMER }], ancestors: [] };
  localStorage.setItem(settingsEditionsKey('metadata', PUBKEY), JSON.stringify(log));
  let config: AppConfig = { ...DEFAULT_APP_CONFIG, ...chosen };
  const doc = new ConfigDoc('metadata', PUBKEY, (next) => (config = next instanceof Function ? next(config) : next));
  return { doc, isAbsolute: () => config.absoluteTimestamps };
}

test.each([
  ['that an older build has merged without it', [version('1', 100, { absoluteTimestamps: true })]],
  [
    'that is newer than the last merged one',
    [version('2', 200, { absoluteTimestamps: true }, [shortId('1'.repeat(64))])],
  ],
])('a setting that is new in this build is taken from an edition %s', async (_name, versions) => {
  const { doc, isAbsolute } = updatedDevice();
  expect(doc.hasUnsent()).toBe(false);
  await doc.takeIn(versions);
  expect([isAbsolute(), doc.hasUnsent()]).toEqual([true, false]);
});

test('a new setting chosen on this device before the editions arrive is kept', async () => {
  const { doc, isAbsolute } = updatedDevice({ absoluteTimestamps: true });
  await doc.takeIn([version('1', 100, { absoluteTimestamps: false })]);
  expect([isAbsolute(), doc.hasUnsent()]).toEqual([true, true]);
});

test('two tabs that merge documents at the same time keep the changes of both', async () => {
  const configs = [DEFAULT_APP_CONFIG, DEFAULT_APP_CONFIG];
  const pubkey = 'b'.repeat(64) as Pubkey;
  const openTab = (tab: number) => (next: AppConfig | ((config: AppConfig) => AppConfig)) => {
    const config = next instanceof Function ? next(configs[tab]!) : next;
    if (config === configs[tab]) return;
    configs[tab] = config;
    setTimeout(() => (configs[1 - tab] = config), 50);
  };
  const changes = { metadata: { mutedWords: ['a'] }, rail: { topicSubscriptions: ['b'] } } as const;
  const tabs = (['metadata', 'rail'] as const).map((name, tab) => ({
    doc: new ConfigDoc(name, pubkey, openTab(tab)),
    edition: version(String(tab), 100, { ...pickDocFields(DEFAULT_APP_CONFIG, name), ...changes[name] }),
  }));
  await Promise.all(tabs.map(({ doc, edition }) => doc.takeIn([edition])));
  await vi.waitFor(() => expect(configs[0]).toEqual(configs[1]));
  expect(configs[0]).toMatchObject({ ...changes.metadata, ...changes.rail });
});

test('conversations that a device has closed, pinned or accepted before its first edition are kept and synced', async () => {
  const chosen = (id: string) => ({ closedDms: { [id]: { createdAt: 1 } }, pinnedDms: [id], acceptedDms: [id] });
  let config: AppConfig = { ...DEFAULT_APP_CONFIG, ...chosen('ana') };
  const doc = new ConfigDoc('dms', 'c'.repeat(64) as Pubkey, (next) => {
    config = next instanceof Function ? next(config) : next;
  });
  const theirs = { ...pickDocFields(DEFAULT_APP_CONFIG, 'dms'), ...chosen('ben') };
  await doc.takeIn([version('1', 100, theirs)]);
  expect(doc.hasUnsent()).toBe(true);
  await doc.takeIn([version('2', 200, { ...theirs, startedDms: ['cleo'] }, [shortId('1'.repeat(64))])]);
  const both = { closedDms: { ana: { createdAt: 1 }, ben: { createdAt: 1 } }, pinnedDms: ['ana', 'ben'] };
  expect({ ...config, pinnedDms: config.pinnedDms.toSorted() }).toMatchObject(both);
  expect(config.acceptedDms).toHaveLength(2);
});
