import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { DisappearingSection } from './disappearing-section.tsx';

test.each([
  ['members', { can: {} }],
  ['the staff of a dissolved community', { can: { manageMetadata: true }, isDissolved: true }],
])('%s see the lifetime of messages in the unit in which it was chosen', async (_, reader) => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  signIn(newMember());
  const page = { ...reader, control: { metadata: { message_expiration: 30 * 86_400 } } } as unknown as CommunityPage;
  let text = () => '';
  const close = showScreen(
    <CommunityPageContext value={page}>
      <div
        ref={(box) => {
          text = () => box?.textContent ?? '';
        }}
      >
        <DisappearingSection />
      </div>
    </CommunityPageContext>,
  );
  await vi.waitFor(() => expect(text()).toContain('New messages disappear after 30 days'));
  close();
  vi.unstubAllGlobals();
});
