import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { ReadStateProvider } from '#src/accounts/read-marks/read-state-provider.tsx';
import { ADA, MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { CallStageContext } from '#src/chat/timeline/room/stage-contexts.ts';
import { DMsPage } from '../dms-page.tsx';

const draw = (text: string) => (place: HTMLElement) => {
  place.textContent = text;
  return () => place.replaceChildren();
};

test.each([
  ['others', MIRA],
  ['themselves', ADA],
])('a user who can’t encrypt gets no text box in a conversation with %s', async (_, peer) => {
  const { screen } = await renderMessages(
    <MemoryRouter initialEntries={[`/dm/${peer}`]}>
      <ReadStateProvider>
        <DMsPage />
      </ReadStateProvider>
    </MemoryRouter>,
  );
  const main = screen.getByRole('main');
  await expect.element(main.getByText(/^Your way of signing in can't encrypt/)).toBeVisible();
  expect([main.getByRole('textbox').query(), main.getByText('older encryption').query()]).toEqual([null, null]);
});

test('a conversation with a blocked user shows no invitation to say hello', async () => {
  const { screen } = await renderMessages(
    <MemoryRouter initialEntries={[`/dm/${MIRA}`]}>
      <MuteListContext value={{ mutedPubkeys: new Set([MIRA]), ready: true, wireReady: true, configReady: true }}>
        <ReadStateProvider>
          <DMsPage />
        </ReadStateProvider>
      </MuteListContext>
    </MemoryRouter>,
  );
  await expect.element(screen.getByText("You won't see messages from Mira.")).toBeVisible();
  expect(screen.getByText(/^Say hello/).query()).toBeNull();
});

test('a private call shows its stage above the conversation and its bar below the list', async () => {
  const stage = {
    scope: { kind: 'dm', conversation: MIRA } as const,
    registerCallStageSlot: draw('the stage'),
    registerCallBarSlot: draw('the bar'),
  };
  const { screen } = await renderMessages(
    <MemoryRouter initialEntries={[`/dm/${MIRA}`]}>
      <ReadStateProvider>
        <CallStageContext value={stage}>
          <DMsPage />
        </CallStageContext>
      </ReadStateProvider>
    </MemoryRouter>,
  );
  await expect.element(screen.getByText('the stage')).toBeVisible();
  await expect.element(screen.getByText('the bar')).toBeInTheDocument();
});
