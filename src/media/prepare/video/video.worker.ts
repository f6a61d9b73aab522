import { optimizeVideo } from './optimize-video.ts';
import type { VideoReport } from './types.ts';

declare const self: DedicatedWorkerGlobalScope;

const report = (message: VideoReport) => self.postMessage(message);

self.onmessage = ({ data: file }: MessageEvent<File>) => {
  optimizeVideo(
    file,
    (fraction) => report({ type: 'progress', fraction }),
    (facts) => report({ type: 'seen', facts }),
  ).then(
    (video) => report({ type: 'done', video }),
    (error: unknown) => report({ type: 'failed', reason: String(error) }),
  );
};
