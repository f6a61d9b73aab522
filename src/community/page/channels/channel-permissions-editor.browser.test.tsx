import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { ADA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { ChannelPermissionsEditor } from './channel-permissions-editor.tsx';

test('on a phone, the reason why permissions couldn’t be saved appears next to the button', async () => {
  await page.viewport(393, 727);
  const state = { channels: [], control: controlStateWith({ ownerHex: ADA }), me: ADA, members: [], owner: ADA };
  const scope = { kind: 'channel', idHex: 'a1'.repeat(32), name: 'crew' } as never;
  const { screen } = await renderMessages(
    <CommunityPageContext value={state as unknown as CommunityPage}>
      <ChannelPermissionsEditor scope={scope} onClose={() => {}} />
    </CommunityPageContext>,
  );
  await screen.getByRole('radio', { name: 'Deny' }).first().click();
  await screen.getByRole('button', { name: 'Save' }).click();
  await expect.element(screen.getByText('Not ready.')).toBeInViewport();
});
