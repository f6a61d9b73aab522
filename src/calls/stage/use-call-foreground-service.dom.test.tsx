import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import type { CallSummary } from '../types.ts';
import { useCallForegroundService } from './use-call-foreground-service.ts';

test('Android shows the call until it ends, and can hang up', async () => {
  const posted: unknown[] = [];
  const stop = vi.fn<() => void>();
  const hangUp = vi.fn<() => void>();
  const shell = installPhoneShell('android', { SarvikCall: { start: (call) => void posted.push(call), stop } });
  function Call({ summary }: { readonly summary?: CallSummary }) {
    useCallForegroundService(true, summary, hangUp);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  const draw = (summary?: CallSummary) => act(async () => root.render(<Call {...(summary && { summary })} />));

  await draw();
  await draw({ title: 'Ana', subtitle: 'Lounge' });
  await draw({ title: 'Ana', subtitle: 'Lounge' });
  expect(posted).toEqual([
    { title: 'Voice call', text: '', icon: undefined },
    { title: 'Ana', text: 'Lounge', icon: undefined },
  ]);
  shell.emit('SarvikCall', 'hangup', {});
  expect(hangUp).toHaveBeenCalledOnce();
  expect(stop).not.toHaveBeenCalled();
  await act(async () => root.unmount());
  expect(stop).toHaveBeenCalledOnce();
  shell.remove();
});
