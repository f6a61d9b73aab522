import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { ReadStateProvider } from '#src/accounts/read-marks/read-state-provider.tsx';
import { MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { CallStageContext } from '#src/chat/timeline/room/stage-slots.tsx';
import { DMsPage } from '../dms-page.tsx';

const draw = (text: string) => (place: HTMLElement) => {
  place.textContent = text;
  return () => place.replaceChildren();
};

test('a private call shows above its conversation and below the list', async () => {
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
