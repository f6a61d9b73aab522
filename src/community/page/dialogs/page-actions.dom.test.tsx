import 'fake-indexeddb/auto';
import { useContext } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runExitResets } from '#src/core/exit-resets.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { loadPageWave } from '#src/shell/ui/parts/page-wave.ts';
import { EVENT_ID } from '#src/chat/timeline/dom-attributes.ts';
import {
  UserModerationContext,
  type UserModerationRules,
} from '#src/chat/timeline/panels/moderation/user-moderation-context.ts';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { PageActions } from './page-actions.tsx';

const me = newMember();
let relayUrl: string;
let close = () => {};

beforeEach(async () => {
  await wipeLocalDatabases();
  relayUrl = (await openScreenRelay()).url;
  signIn(me);
});
afterEach(async () => {
  close();
  await runExitResets();
});

// The user may open the message's menu before the page is complete.
const pointAtMessage = () => {
  const message = document.createElement('article');
  message.setAttribute(EVENT_ID, 'a');
  document.body.replaceChildren(message);
  message.dispatchEvent(new Event('pointerover', { bubbles: true }));
};

test.each([
  ['the staff if they have a key', true, "Only this community's moderators can read it.", pointAtMessage],
  ['“nobody” if the staff have no key', false, 'nobody', loadPageWave],
])('reportTo names %s, and never a public audience', async (_, hasKey, readers, begin) => {
  const { community } = new InvitedCommunity([relayUrl], me);
  const { controlPk, ...rest } = community;
  const seen: (UserModerationRules | undefined)[] = [];
  function Probe() {
    seen.push(useContext(UserModerationContext));
    return null;
  }
  const page = { channels: [], community: hasKey ? { ...rest, controlPk } : rest, me: me.pubkey, members: [], can: {} };
  close = showScreen(
    <MemoryRouter>
      <CommunityPageContext value={page as unknown as CommunityPage}>
        <PageActions>
          <Probe />
        </PageActions>
      </CommunityPageContext>
    </MemoryRouter>,
  );
  await vi.waitFor(() => {
    begin();
    expect(new Set(seen).size).toBeGreaterThan(1);
  });
  const audiences = seen.map((rules) =>
    typeof rules?.reportTo === 'object' ? rules.reportTo.audience : rules?.reportTo,
  );
  expect([...new Set(audiences)]).toEqual([...new Set(['nobody', readers])]);
});
