import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deriveApplyFormKey } from '#src/community/admin/apply/apply-form.ts';
import { applicationRecordId } from '#src/community/admin/apply/apply-records.ts';
import { defaultApplyForm, parseApplyQuestion } from '#src/community/admin/apply/parse-apply-form.ts';
import type { ApplyAnswer, OpenedRecord, PublishedApplyForm } from '#src/community/admin/apply/types.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { ApplicationsView } from './applications-view.tsx';
import { applicationQueueKey } from './use-application-queue.ts';
import { ownApplyFormKey } from './use-own-apply-form.ts';

const me = newMember();
let screen: HTMLElement | null = null;
let close = () => {};

beforeEach(() => {
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here is triggered by subscriptions
  signIn(me);
});
afterEach(() => {
  close();
  document.body.replaceChildren();
  vi.unstubAllGlobals();
});

/** Opens the staff's page. Without `records`, the applications have to come from relays, which are offline. */
function open(records?: readonly OpenedRecord[]): void {
  const { community } = freshCommunity('Harbour', me.pubkey, ['wss://away.example']);
  const { pk } = deriveApplyFormKey(community.controlRoot!);
  const queryClient = new QueryClient({ defaultOptions: { queries: { retry: false } } });
  const options = [{ id: 'o1', text: { en: 'I row' } }];
  const question = parseApplyQuestion({ id: 'q', type: 'choice', text: { en: 'How do you travel?' }, options })!;
  const descriptor = { ...defaultApplyForm(community.idHex, community.relays), questions: [question] };
  const form: PublishedApplyForm = { descriptor, id: 'f', pubkey: pk, createdAt: 1 };
  queryClient.setQueryData(ownApplyFormKey(pk), form);
  if (records) queryClient.setQueryData(applicationQueueKey(pk, descriptor.pow), records);
  const page = { community, control: controlStateWith({ ownerHex: me.pubkey }), me: me.pubkey, members: [] };
  close = showScreen(
    <CommunityPageContext value={page as unknown as CommunityPage}>
      <div ref={(element) => void (screen = element)}>
        <ApplicationsView />
      </div>
    </CommunityPageContext>,
    queryClient,
  );
}

const recordOf = (answer: ApplyAnswer, createdAt: number): OpenedRecord => ({
  sender: newMember().pubkey,
  d: applicationRecordId('a'.repeat(16)),
  content: JSON.stringify({ answers: { q: answer }, descriptor: 'f' }),
  createdAt,
});
const shown = () => screen?.querySelector('dd')?.textContent;
const row = (text: string) =>
  [...(screen?.querySelectorAll('button') ?? [])].find(({ textContent }) => textContent.includes(text));

test('the J key selects the next application, but not while a menu has the focus', async () => {
  open([recordOf('I sail', 2), recordOf({ option: 'o1' }, 1)]);
  const menu = document.body.appendChild(document.createElement('div'));
  menu.setAttribute('role', 'menu');
  const press = (target: Element) => target.dispatchEvent(new KeyboardEvent('keydown', { key: 'j', bubbles: true }));

  await vi.waitFor(() => expect([row('I sail'), row('I row')]).not.toContain(undefined));
  row('I sail')?.click();
  await vi.waitFor(() => expect(shown()).toBe('I sail'));
  press(menu);
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(shown()).toBe('I sail');
  press(document.body);
  await vi.waitFor(() => expect(shown()).toBe('I row'));
});

test('an error is shown if no relay returns the applications', async () => {
  open();
  await vi.waitFor(() => expect(screen?.textContent).toContain("Couldn't load the applications"));
});
