import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { BootTerminal } from './boot-terminal.tsx';
import { addExitLogLine, finishExitLog, startExitLog, useExitLog } from './exit-log.ts';

function Exit() {
  const exit = useExitLog();
  return exit ? <BootTerminal lines={exit.log} /> : 'running';
}

test('the exit log marks a step as done when the next one starts, and continues after a second start', () => {
  const host = document.createElement('div');
  const root = createRoot(host);
  act(() => root.render(<Exit />));
  act(() => addExitLogLine('early', 'nobody listens'));
  expect(host.textContent).toBe('running');
  act(() => {
    startExitLog('switch', 'seed');
    addExitLogLine('teardown', 'closing secure channel');
    startExitLog('logout');
    addExitLogLine('purge', 'purging local vault');
  });
  const lines = () => [...host.querySelectorAll('.ostrel-line-in')].map((line) => line.textContent);
  expect(lines()).toEqual([expect.stringMatching(/^\$closing secure channelOK/), '$purging local vault|']);
  act(() => finishExitLog('signed off'));
  expect(lines()[2]).toMatch(/^\$signed offOK/);
  act(() => root.unmount());
});
