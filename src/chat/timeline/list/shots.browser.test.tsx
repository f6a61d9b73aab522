import '#src/styles/styles.css';
import '@fontsource-variable/ibm-plex-sans/wght.css';
import '@fontsource/ibm-plex-mono/400.css';
import { test } from 'vitest';
import { cdp, page } from 'vitest/browser';
import { ChatMessage } from '../message/chat-message.tsx';
import { ADA, INES, JONAH, LENA, messageBy, MIRA, renderMessages } from '../message/message.fixture.tsx';
import { MessageTimeline, type MessageTimelineProps } from './message-timeline.tsx';
import { transportOf } from './conversation.fixture.tsx';

const DAY = 86400;
const now = Math.floor(new Date().setHours(9, 0, 0, 0) / 1000);
const at = (created_at: number) => ({ created_at });
const messages = [
  messageBy(
    MIRA,
    'Tonight’s pass is at 21:40, 68° over the ridge. If the clouds hold off we should get the whole coast.',
    at(now - 2 * DAY),
  ),
  messageBy(MIRA, 'I’ll record from the roof. Who has the spare antenna?', at(now - 2 * DAY + 60)),
  messageBy(JONAH, 'Me, and it earned its keep.', at(now - DAY)),
  messageBy(JONAH, 'A little noise while it climbed, then clean to the horizon.', at(now - DAY + 30)),
  messageBy(LENA, 'buy cheap antennas', at(now - DAY + 100)),
  messageBy(INES, 'buy cheap antennas!', at(now - DAY + 110)),
  messageBy(LENA, 'buy cheap antennas!!', at(now - DAY + 120)),
  messageBy(ADA, 'Sounds good', at(now - DAY + 900)),
  messageBy(LENA, 'The swirl west of the cape is the low that gave us Sunday’s hail.', at(now)),
  messageBy(INES, 'Could you bring the long cable on Thursday?', at(now + 100)),
  messageBy(INES, 'Ours only reaches the stairs.', at(now + 130)),
  messageBy(MIRA, 'Sent while closed', at(now + 1130)),
  messageBy(ADA, 'On my way', at(now + 2130)),
];
const id = (n: number) => messages[n]?.id ?? '';
const members = {
  quarantinedIds: new Set([4, 5, 6, 11].map(id)),
  pausedIds: new Set([id(11)]),
  rotationDividerIds: new Set([id(7)]),
};
const draw: MessageTimelineProps['renderMessage'] = (message, continuation) => (
  <ChatMessage event={message} continuation={continuation} canWrite />
);
const many = Array.from({ length: 200 }, (_, n) =>
  messageBy(
    [MIRA, JONAH, LENA][(n >> 2) % 3] ?? ADA,
    'Some words about the pass '.repeat(1 + ((n * 7) % 5)),
    at(now - DAY + n * 300),
  ),
);

const scenes: Record<string, MessageTimelineProps> = {
  rows: { transport: transportOf(messages, members), renderMessage: draw, newDividerId: id(8) },
  jumps: { transport: transportOf(many), renderMessage: draw, newDividerId: many[20]?.id },
  loading: { transport: transportOf([], { isLoading: true }), renderMessage: draw },
  failed: { transport: transportOf([]), renderMessage: draw, syncFailed: true },
};

test.each([
  [1440, 900, 'dark'],
  [1440, 900, 'light'],
  [390, 844, 'dark'],
  [390, 844, 'light'],
])('%d x %d %s', async (width, height, theme) => {
  document.documentElement.classList.toggle('dark', theme === 'dark');
  if (theme === 'light') {
    const light = {
      background: '0 0% 100%',
      foreground: '0 0% 7%',
      card: '0 0% 100%',
      popover: '0 0% 100%',
      primary: '0 0% 10%',
      'primary-foreground': '0 0% 98%',
      ring: '0 0% 10%',
      secondary: '0 0% 94%',
      muted: '0 0% 94%',
      'muted-foreground': '0 0% 38%',
      border: '0 0% 82%',
      input: '0 0% 82%',
      destructive: '0 0% 25%',
    };
    for (const [name, value] of Object.entries(light)) document.documentElement.style.setProperty('--' + name, value);
  } else document.documentElement.removeAttribute('style');
  await page.viewport(width, height);
  const touch = width < 500;
  await cdp().send('Emulation.setEmulatedMedia', {
    features: touch
      ? [
          { name: 'pointer', value: 'coarse' },
          { name: 'hover', value: 'none' },
        ]
      : [],
  });
  const names = theme === 'dark' ? Object.keys(scenes) : ['rows'];
  for (const name of names) {
    const { screen } = await renderMessages(
      <div className="flex bg-background" style={{ height: '100vh' }}>
        <MessageTimeline {...(scenes[name] as MessageTimelineProps)} />
      </div>,
    );
    await document.fonts.ready;
    await new Promise((r) => setTimeout(r, 300));
    const area = document.querySelector('section');
    if (name === 'jumps' && area) {
      area.scrollTop -= 1200;
      await new Promise((r) => setTimeout(r, 300));
    }
    await page.screenshot({ path: '/work/main/.local/list-shots/' + name + '-' + width + '-' + theme + '.png' });
    await screen.unmount();
  }
});
