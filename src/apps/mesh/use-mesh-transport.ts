import { useSyncExternalStore } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { meshRadio, type MeshState } from './mesh-radio.ts';

export interface MeshTransportValue {
  /** What is said to everybody in range. */
  readonly transport: TimelineTransport;
  readonly mesh: MeshState;
  readonly setEnabled: (isOn: boolean) => void;
  readonly setIncognito: (isOn: boolean) => void;
}

/** People nearby and what they have said. `MeshProvider` runs the radio; `meshRadio` sends. */
export function useMeshTransport(): MeshTransportValue {
  const { updateConfig } = useAppContext();
  const mesh = useSyncExternalStore(meshRadio.subscribe, meshRadio.read);
  const { messages, probing, started } = mesh;
  // The radio hears of it at once: the next message must not carry the name that was just hidden.
  return {
    transport: { messages, isLoading: probing, canWrite: started, canModerate: false },
    mesh,
    setEnabled(enabled) {
      meshRadio.want({ enabled });
      updateConfig((config) => ({ ...config, meshEnabled: enabled }));
    },
    setIncognito(incognito) {
      meshRadio.want({ incognito });
      updateConfig((config) => ({ ...config, meshIncognito: incognito }));
    },
  };
}
