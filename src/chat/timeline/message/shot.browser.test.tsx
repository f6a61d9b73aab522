import '#src/styles/styles.css';
import '@fontsource-variable/ibm-plex-sans/wght.css';
import '@fontsource/ibm-plex-mono/400.css';
import { test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { ChatMessage } from './chat-message.tsx';
import type { ChatMessageProps } from './types.ts';
import { ReplyContextLine, ReplyPreviewText, MissingParentLine } from './reply-line.tsx';
import { StaffTierContext } from './row/staff-tier.ts';
import { ADA, INES, JONAH, LENA, messageBy, MIRA, MORNING, renderMessages } from './message.fixture.tsx';

const art: Record<string, string> = {};
{
  const face = (bg: string, skin: string, shirt: string, hair: string, more = '') =>
    `<path fill="${bg}" d="M0 0h40v40H0z"/><path fill="${shirt}" d="M5 40c0-9 6-12.5 15-12.5S35 31 35 40z"/><path fill="${skin}" d="M16.5 22h7v7.5a3.5 3.5 0 0 1-7 0z"/><ellipse cx="20" cy="18" rx="7" ry="8" fill="${skin}"/>${hair}${more}`;
  art[MIRA] = face(
    '#f0b67f',
    '#8d5a3b',
    '#3b4a8c',
    '<path fill="#1d1718" d="M11 30c-1-6 0-12 1-15 1.5-5 5-7 8.500-7s7.500 2.500 8.500 7c.7 3 1.500 9 .5 14l-3-2c1-4 .5-9-1.500-12-4 1.500-8 1-10 .5-1.500 3-1.500 9 0 12z"/>',
  );
  art[LENA] = face(
    '#d88c9a',
    '#f0cdb0',
    '#58355e',
    '<path fill="#e9c46a" d="M11.500 24c-1-9 1-16.500 9-16.500 7.500 0 9.500 7 8.500 16.500-1 .6-2.500.5-3 0 .5-3 .5-6-.5-9-3.500 0-6-1-8-2.500-1.500 2-2.500 6-2 11.500-1 .6-3 .6-4 0z"/>',
  );
  art[INES] =
    '<path fill="#f2e6cf" d="M0 0h40v40H0z"/><path fill="#2f6b4f" d="M20 38C17 26 8 22 5 12c10 1 14 8 15 15C21 18 25 9 35 6c0 12-8 17-13 22z"/>';
  art[ADA] =
    '<path fill="#d95d39" d="M0 0h40v40H0z"/><path fill="#f1a208" d="M0 40 40 0v40z"/><path fill="#202c59" d="M8 40a14 14 0 0 1 28 0z"/>';
}
const profiles = new Map(
  Object.entries(art).map(([key, body]) => [
    key as Pubkey,
    {
      picture: `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40">${body}</svg>`)}`,
    },
  ]),
);

function beTouched() {
  const visit = (rules: CSSRuleList) => {
    for (const rule of rules) {
      if (rule instanceof CSSMediaRule) {
        if (/pointer: ?coarse/.test(rule.media.mediaText))
          rule.media.mediaText = rule.media.mediaText.replace(/\(pointer: ?coarse\)/, '(min-width: 1px)');
        if (/hover: ?hover/.test(rule.media.mediaText)) rule.media.mediaText = '(max-width: 1px)';
      }
      if ('cssRules' in rule) visit((rule as CSSGroupingRule).cssRules);
    }
  };
  for (const sheet of document.styleSheets) visit(sheet.cssRules);
  const real = window.matchMedia.bind(window);
  window.matchMedia = (q) => real(q === '(pointer: coarse)' ? 'all' : q);
}
const react = () => {};
const rows: ChatMessageProps[] = [
  {
    event: messageBy(
      MIRA,
      'Tonight’s pass is at 21:40, 68° over the ridge. If the clouds hold off we should get the whole coast.',
    ),
  },
  {
    event: messageBy(MIRA, 'I’ll record from the roof. Who has the spare antenna?', { tags: [['edited']] }),
    continuation: true,
  },
  {
    event: messageBy(JONAH, 'Me, and it earned its keep. A little noise while it climbed, then clean to the horizon.'),
    replyContext: (
      <ReplyContextLine
        name="Mira"
        pubkey={MIRA}
        preview={<ReplyPreviewText content="I’ll record from the roof. Who has the spare antenna?" />}
        onClick={react}
      />
    ),
    reactions: {
      react,
      tallies: [
        { key: '🛰️', count: 6, pubkeys: [ADA], mine: true, mineEventId: 'x' },
        { key: '👏', count: 4, pubkeys: [MIRA], mine: false },
        { key: '🌊', count: 1, pubkeys: [LENA], mine: false },
      ],
    },
    replyCount: 5,
    threadParticipants: [LENA, INES, MIRA],
    lastReplyAt: MORNING - 9 * 3600,
  },
  {
    event: messageBy(
      LENA,
      'The swirl west of the cape is the low that gave us Sunday’s hail. Lay last week’s pass over it and you can watch it turn.',
    ),
  },
  {
    event: messageBy(INES, 'Could you bring the long cable on Thursday? Ours only reaches the stairs.', {
      tags: [['p', ADA]],
    }),
  },
  { event: messageBy(LENA, 'Pinned: the key to the roof is with Mira.', { tags: [['edited']] }), isPinned: true },
  {
    event: messageBy(JONAH, 'That quote again.', { tags: [['quote', 'A little noise while it climbed,\nthen clean']] }),
    replyContext: <MissingParentLine onClick={react} />,
  },
  { event: messageBy(ADA, 'On its way', { created_at: Math.floor(Date.now() / 1000) }), sendStatus: 'pending' },
  {
    event: messageBy(ADA, 'Yes, and a table of the next passes for the wall.', {
      created_at: Math.floor(Date.now() / 1000),
      tags: [['expiration', String(Math.floor(Date.now() / 1000) + 1800)]],
    }),
    sendStatus: 'failed',
    onRetry: react,
    onDiscard: react,
  },
];

const all = { canWrite: true, onReply: react, onOpenThread: react, onDelete: react, onEdit: react };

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
    for (const [name, value] of Object.entries(light)) document.documentElement.style.setProperty(`--${name}`, value);
  } else document.documentElement.removeAttribute('style');
  await page.viewport(width, height);
  const touch = width < 500;
  if (touch) beTouched();
  await renderMessages(
    <StaffTierContext value={(key) => (key === MIRA ? 'owner' : key === LENA ? 'moderator' : undefined)}>
      <section className="bg-background py-4" style={{ minHeight: '100vh' }}>
        {rows.map((row) => (
          <div key={row.event.id} className="flow-root">
            <ChatMessage {...all} {...row} />
          </div>
        ))}
      </section>
    </StaffTierContext>,
    { profiles },
  );
  await document.fonts.ready;
  await new Promise((r) => setTimeout(r, 400));
  await page.screenshot({ path: `/work/main/.local/msg-shots/${width}-${theme}.png` });
});

test.each([['dark'], ['light']])('menus %s', async (theme) => {
  document.documentElement.removeAttribute('style');
  document.documentElement.classList.toggle('dark', theme === 'dark');
  await page.viewport(1000, 800);
  const react = () => {};
  const message = {
    event: messageBy(LENA, 'The swirl west of the cape is the low that gave us Sunday’s hail.'),
    reactions: {
      react,
      tallies: [{ key: '👏', count: 4, pubkeys: [MIRA, JONAH, INES, ADA], mine: true, mineEventId: 'x' }],
    },
  };
  const { screen, update } = await renderMessages(
    <section className="bg-background pt-40" style={{ minHeight: '100vh' }}>
      <ChatMessage {...all} canModerate onTogglePin={react} {...message} />
    </section>,
    { profiles },
  );
  const shoot = async (name: string) => {
    await new Promise((r) => setTimeout(r, 500));
    await page.screenshot({ path: `/work/main/.local/msg-shots/${name}-${theme}.png` });
  };
  await screen.getByText('The swirl').hover();
  await shoot('hover');
  await screen.getByText('The swirl').click({ button: 'right' });
  await shoot('menu');
  await screen.getByRole('menuitem', { name: 'Add reaction' }).click();
  await new Promise((r) => setTimeout(r, 1500));
  await shoot('picker');
  await userEvent.keyboard('{Escape}');
  await screen.getByRole('button', { name: '👏, 4 reactions' }).hover();
  await shoot('card');
  update(
    <section className="bg-background pt-40" style={{ minHeight: '100vh' }}>
      <ChatMessage {...all} {...message} isEditing />
    </section>,
  );
  await shoot('edit');
});

test('sheet', async () => {
  document.documentElement.classList.add('dark');
  await page.viewport(390, 844);
  beTouched();
  const message = {
    event: messageBy(LENA, 'The swirl west of the cape is the low that gave us Sunday’s hail.'),
    reactions: {
      react,
      tallies: [{ key: '👍', count: 4, pubkeys: [MIRA, JONAH, INES, ADA], mine: true, mineEventId: 'x' }],
    },
  };
  const { screen } = await renderMessages(
    <section className="bg-background pt-20" style={{ minHeight: '100vh' }}>
      <ChatMessage {...all} {...message} />
    </section>,
    { profiles },
  );
  const row = screen.getByRole('article').element();
  row.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerType: 'touch', pointerId: 5 }));
  await new Promise((r) => setTimeout(r, 1800));
  row.dispatchEvent(new PointerEvent('pointerup', { bubbles: true, pointerType: 'touch', pointerId: 5 }));
  await page.screenshot({ path: '/work/main/.local/msg-shots/sheet.png' });
});
