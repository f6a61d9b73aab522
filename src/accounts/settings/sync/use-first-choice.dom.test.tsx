import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { AppContext } from '#src/core/config/app-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import type { CurrentUser } from '#src/core/contracts/account.ts';
import { settingsEditionsKey } from '#src/core/names/storage-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { pickDocFields } from './config-fields.ts';
import { useFirstChoice } from './use-first-choice.ts';

const start = vi.hoisted(() => vi.fn<() => Promise<void>>(async () => {}));
vi.mock('./use-settings-start.ts', () => ({ useSettingsStart: () => ({ canStart: true, start }) }));
const pubkey = 'a1'.repeat(32);

function Services() {
  useFirstChoice();
  return null;
}

test('a change of the rail starts the settings sync if only the rail has a document', async () => {
  const edition = { id: '1'.repeat(64), createdAt: 100, values: pickDocFields(DEFAULT_APP_CONFIG, 'rail') };
  localStorage.setItem(settingsEditionsKey('rail', pubkey), JSON.stringify({ editions: [edition], ancestors: [] }));
  const settings = settingsOf();
  const root = createRoot(document.createElement('div'));
  await act(async () =>
    root.render(
      <AppContext value={settings}>
        <CurrentUserContext value={{ user: { pubkey }, users: [] } as unknown as CurrentUser}>
          <Services />
        </CurrentUserContext>
      </AppContext>,
    ),
  );
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  expect(start).not.toHaveBeenCalled();
  await act(async () => settings.updateConfig((config) => ({ ...config, topicSubscriptions: ['harbour'] })));
  await vi.waitFor(() => expect(start).toHaveBeenCalled(), 3_000);
  await act(async () => root.unmount());
});
