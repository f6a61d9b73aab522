import { renderQuietResolve, type MusicAnswer } from './quiet-resolve.ts';

declare const self: DedicatedWorkerGlobalScope;

const answer = (message: MusicAnswer, moved: Transferable[] = []) => self.postMessage(message, moved);

self.onmessage = () => {
  try {
    const samples = renderQuietResolve();
    answer({ samples }, [samples.buffer]);
  } catch {
    answer({ samples: null });
  }
};
