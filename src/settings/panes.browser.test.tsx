// Separate panes, with an account's settings in memory.
import '#src/styles/styles.css';
import { nsecEncode } from 'nostr-tools/nip19';
import type { ReactNode } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { readKeyBackupRemindAt, setKeyBackupPending } from '#src/accounts/login/key-backup-reminder.ts';
import { createNsecLogin } from '#src/accounts/login/login-record.ts';
import { AppContext, type AppContextValue } from '#src/core/config/app-context.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { DesktopLaunchSettings, DesktopLowMemoryMode, DesktopShellBridge } from '#src/core/desktop/types.ts';
import { DEFAULT_MEDIA_PROXY } from '#src/core/media/media-proxies.ts';
import { setFontScale } from '#src/shell/theme/font-scale.ts';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { KeyBackupSettings, type KeyBackupSettingsProps } from './account/key-backup-settings.tsx';
import { FontScaleSettings } from './appearance/font-scale-settings.tsx';
import { ChatSettings } from './chat/chat-settings.tsx';
import { DesktopSettings } from './desktop/desktop-settings.tsx';
import { MediaPrivacySettings } from './privacy/media-privacy-settings.tsx';
import { MutedWordsSettings } from './privacy/muted-words-settings.tsx';

const NSEC = nsecEncode(new Uint8Array(32).fill(1));

vi.mock(import('#src/shell/ui/toasts/toast.ts'), { spy: true });
afterEach(() => {
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

const show = (settings: AppContextValue, pane: ReactNode) => render(<AppContext value={settings}>{pane}</AppContext>);
const toggle = (name: string) => page.getByRole('switch', { name });

async function add(field: string, text: string) {
  await page.getByRole('textbox', { name: field }).fill(text);
  await userEvent.keyboard('{Enter}');
}

test('a muted word is normalised and added only once', async () => {
  const settings = settingsOf({ mutedWords: ['Crane'] });
  await show(settings, <MutedWordsSettings />);
  await add('Add muted word', '  ｃａｔ   food ');
  await add('Add muted word', 'CAT food');
  expect(settings.getConfig().mutedWords).toEqual(['Crane', 'cat food']);
  await page.getByRole('button', { name: 'Unmute Crane' }).click();
  expect(settings.getConfig().mutedWords).toEqual(['cat food']);
});

test('trusted sites are stored as hosts, and are hidden while the media proxy is on', async () => {
  const settings = settingsOf();
  await show(settings, <MediaPrivacySettings />);
  await add('Add site', 'HTTPS://Cat.Example/pictures');
  await add('Add site', 'localhost');
  expect(settings.getConfig().trustedMediaHosts).toEqual(['cat.example']);
  expect(toast).toHaveBeenCalledWith(expect.objectContaining({ title: 'Invalid site' }));
  await expect.element(page.getByRole('textbox', { name: 'Add site' })).toHaveValue('localhost');

  await toggle('Load images through a proxy').click();
  await expect.element(page.getByRole('textbox', { name: 'Add site' })).not.toBeInTheDocument();
  await add('Add proxy', 'https://proxy.example/?url=');
  await add('Add proxy', 'https://proxy.example/?url={href}');
  await add('Add proxy', 'ftp://proxy.example/');
  expect(settings.getConfig().mediaProxies).toEqual([DEFAULT_MEDIA_PROXY, 'https://proxy.example/?url={href}']);
  expect(
    vi
      .mocked(toast)
      .mock.calls.slice(1)
      .map(([{ title }]) => title),
  ).toEqual(['Already in the list', 'Invalid proxy address']);
  await toggle('Load images through a proxy').click();
  expect(settings.getConfig()).toMatchObject({ mediaProxies: [], trustedMediaHosts: ['cat.example'] });
});

test('"Send with Enter" is stored separately for touch and desktop devices', async () => {
  const settings = settingsOf({ sendOnEnter: { touch: true } });
  await show(settings, <ChatSettings />);
  await page.getByText('Send with Enter').click();
  expect(settings.getConfig().sendOnEnter).toEqual({ touch: true, desktop: false });
  await toggle('Fold similar messages').click();
  await expect.element(page.getByRole('combobox', { name: 'Sensitivity' })).not.toBeInTheDocument();
});

test('on a phone, the slider for the text size stays wide enough to drag with the largest text', async () => {
  await page.viewport(390, 844);
  onTestFinished(() => setFontScale(100));
  setFontScale(200);
  await show(
    settingsOf(),
    <div className="px-4">
      <SettingsSection>
        <FontScaleSettings />
      </SettingsSection>
    </div>,
  );
  const slider = page.getByRole('slider', { name: 'Text size' }).element().getBoundingClientRect();
  expect(slider.width).toBeGreaterThan(150);
});

test('the desktop settings are applied to the desktop shell', async () => {
  let launch: DesktopLaunchSettings = { supported: true, openAtLogin: true, openAsHidden: true };
  let memory: DesktopLowMemoryMode = { configured: false, active: false, restartRequired: false };
  const shell: DesktopShellBridge = {
    isDesktop: true,
    getLaunchSettings: async () => launch,
    setLaunchSettings: async (wish) => (launch = { supported: true, ...wish }),
    getWebUpdateChannel: async () => ({ channel: 'latest', pending: true }),
    setWebUpdateChannel: async (channel) => ({ channel, pending: channel !== 'off' }),
    getLowMemoryMode: async () => memory,
    setLowMemoryMode: async (configured) => (memory = { configured, active: false, restartRequired: configured }),
  };
  vi.stubGlobal('sarvikDesktop', shell);
  await show(settingsOf(), <DesktopSettings />);
  await toggle('Launch on startup').click();
  await expect.poll(() => launch).toMatchObject({ openAtLogin: false, openAsHidden: false });
  await toggle('Launch on startup').click();
  await expect.element(toggle('Start minimized')).not.toBeChecked();

  await toggle('Low memory mode').click();
  await expect.element(page.getByRole('button', { name: 'Restart', exact: true })).toBeVisible();
  await toggle('Low memory mode').click();
  await expect.element(page.getByRole('button', { name: 'Restart', exact: true })).not.toBeInTheDocument();

  await expect.element(page.getByRole('button', { name: 'Restart to update' })).toBeVisible();
  await page.getByRole('combobox', { name: 'App updates' }).click();
  await page.getByRole('option', { name: 'Off' }).click();
  await expect.element(page.getByRole('button', { name: 'Restart to update' })).not.toBeInTheDocument();
});

test('a secret key counts as backed up only after it was saved to a file', async () => {
  const login = createNsecLogin(NSEC) as KeyBackupSettingsProps['login'];
  setKeyBackupPending(login.pubkey);
  await show(settingsOf(), <KeyBackupSettings login={login} />);
  const key = page.getByRole('textbox', { name: 'Secret key' });
  await expect.element(key).not.toHaveValue(NSEC);
  await page.getByRole('button', { name: 'Reveal secret key' }).click();
  await expect.element(key).toHaveValue(NSEC);

  const write = vi.fn<(text: string) => Promise<void>>(async () => {});
  const file = { name: 'key.txt', createWritable: async () => ({ write, close: async () => {} }) };
  const pick = vi
    .fn<() => Promise<object>>()
    .mockRejectedValueOnce(new DOMException('', 'AbortError'))
    .mockResolvedValue(file);
  vi.stubGlobal('showSaveFilePicker', pick);
  const backUp = page.getByRole('button', { name: 'Back up' });
  await backUp.click();
  await vi.waitFor(() => expect(pick).toHaveBeenCalledTimes(1));
  expect(readKeyBackupRemindAt(login.pubkey)).not.toBeNull();
  await backUp.click();
  await vi.waitFor(() => expect(readKeyBackupRemindAt(login.pubkey)).toBeNull());
  expect(write).toHaveBeenCalledWith(NSEC);
});
