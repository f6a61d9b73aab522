import { expect, test } from 'vitest';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import type { CommunityPage } from '#src/community/view/community-page.ts';
import { firstModerationPane } from './moderation-pane.tsx';

const me = newMember().pubkey;

test.each([
  ['an ordinary member reads what the staff did', [], 'audit'],
  ['whoever has made invite links can end them', ['a link'], 'invites'],
])('%s', (_, links, pane) => {
  const page = { can: {}, control: { registriesByCreator: new Map([[me, links]]) }, me };
  expect(firstModerationPane(page as unknown as CommunityPage)).toBe(pane);
});
