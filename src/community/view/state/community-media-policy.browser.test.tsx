import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { COMMON_MEDIA_HOSTS } from '#src/core/config/deployment.ts';
import { ChatContent } from '#src/chat/render/content/chat-content.tsx';
import { JONAH, messageBy, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { CommunityMediaPolicyProvider } from './community-media-policy.tsx';

test('nobody is shown to a host that a stranger has named, nor to a common one by somebody new', async () => {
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
