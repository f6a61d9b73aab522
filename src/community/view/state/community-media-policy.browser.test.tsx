import '#src/styles/styles.css';
import { onlineManager } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { COMMON_MEDIA_HOSTS } from '#src/core/config/deployment.ts';
import { ChatContent } from '#src/chat/render/content/chat-content.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { INES, JONAH, messageBy, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { CommunityMediaPolicyProvider } from './community-media-policy.tsx';

test('images on unknown hosts or by new members are not loaded without a click', async () => {
  const known = `https://${COMMON_MEDIA_HOSTS[0]}/a.png`;
  const unknown = 'https://spy.example/a.png';
  const pictures = [
    { by: MIRA, url: known },
    { by: MIRA, url: unknown },
    { by: JONAH, url: known },
  ];
  const { screen } = await renderMessages(
    <CommunityMediaPolicyProvider community={undefined} trusted={new Set([MIRA])}>
      {pictures.map(({ by, url }, index) => (
        <ChatContent key={index} event={messageBy(by, url)} />
      ))}
    </CommunityMediaPolicyProvider>,
  );
  await expect.element(screen.getByText('Image from a new member')).toBeVisible();
  await expect.element(screen.getByText('Image on spy.example')).toBeVisible();
  expect(screen.getByRole('button', { name: 'Load', exact: true }).elements()).toHaveLength(2);
});

test('a new member’s avatar on an unknown host is not loaded', async () => {
  const hosts = [`https://${COMMON_MEDIA_HOSTS[0]}/`, 'https://spy.example/'];
  const profiles = new Map([MIRA, JONAH, INES].map((who, at) => [who, { picture: `${hosts[at % 2]}${at}.png` }]));
  const { screen } = await renderMessages(
    <CommunityMediaPolicyProvider community={undefined} trusted={new Set([MIRA])}>
      {[MIRA, JONAH, INES].map((who) => (
        <PersonAvatar key={who} pubkey={who} className="size-9" />
      ))}
    </CommunityMediaPolicyProvider>,
    { profiles },
  );
  await vi.waitFor(() => expect(screen.container.querySelectorAll('img')).toHaveLength(2), 5_000);
  const shown = [...screen.container.querySelectorAll('img')].map((image) => image.src);
  expect(shown).toEqual([`${hosts[0]}0.png`, `${hosts[0]}2.png`]);
});

test.each([
  ['is not contacted, because it has no proxy', 'https://spy.example', 0],
  ['is contacted if the viewer trusts its host', 'https://mint.example', 1],
])('the mint of a token %s', async (_, mint, calls) => {
  const fetched = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  const token = { token: [{ mint, proofs: [{ amount: 8, secret: 'a' }] }] };
  const config = { mediaProxies: ['https://proxy.example/?{+href}'], trustedMediaHosts: ['mint.example'] };
  const { screen } = await renderMessages(
    <CommunityMediaPolicyProvider community={undefined} trusted={new Set([MIRA])}>
      <ChatContent event={messageBy(MIRA, `cashuA${btoa(JSON.stringify(token))}`)} />
    </CommunityMediaPolicyProvider>,
    { config },
  );
  onlineManager.setOnline(true);
  await expect.element(screen.getByRole('button', { name: 'Copy token' })).toBeVisible();
  const asked = () => fetched.mock.calls.filter(([url]) => (url as string).startsWith(mint));
  await expect.poll(() => asked().length).toBe(calls);
  fetched.mockRestore();
});
