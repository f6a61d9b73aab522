import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

export const WebxdcGamePicker = lazyPart(
  'elsewhere',
  async () => (await import('../games/webxdc-game-picker.tsx')).WebxdcGamePicker,
);
