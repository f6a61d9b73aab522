import { expect, test } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import type { CommunityPage } from '#src/community/view/community-page.ts';
import { firstModerationPane } from './moderation-pane.tsx';

const me = newMember().pubkey;

test.each([
  ['the audit log for an ordinary member', [], 'audit'],
  ['the invite links for a member who has created some', ['a link'], 'invites'],
])('firstModerationPane returns %s', (_, links, pane) => {
  const page = { can: {}, control: { registriesByCreator: new Map([[me, links]]) }, me };
  expect(firstModerationPane(page as unknown as CommunityPage)).toBe(pane);
});
