import { useState, useSyncExternalStore } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readNoRecord, setNoRecord, subscribeNoRecord } from '../../recorder/no-record.ts';
import type { VoiceRoster } from '../../signals/presence.ts';
import type { RecordingSignals } from '../../types.ts';

interface RecordingPlace {
  readonly roster: VoiceRoster;
  readonly self: Pubkey | undefined;
  readonly names: RecordingSignals['names'];
  /** Informs the members, and resolves to whether a relay has accepted the message. */
  readonly announceRecording: (isOn: boolean) => Promise<boolean>;
}

/** Who is recording this call and who objects to being recorded. For the user, the device's own state is used. */
export function useRecordingSignals({ announceRecording, names, roster, self }: RecordingPlace): RecordingSignals {
  const [isRecording, setRecording] = useState(false);
  const noRecord = useSyncExternalStore(subscribeNoRecord, readNoRecord);
  const membersWith = (flag: 'recording' | 'noRecord', own: boolean): ReadonlySet<Pubkey> => {
    const others = roster.present.filter((member) => member[flag] && member.author !== self);
    return new Set([...others.map(({ author }) => author), ...(own && self ? [self] : [])]);
  };
  return {
    recorders: membersWith('recording', isRecording),
    refusing: membersWith('noRecord', noRecord),
    noRecord,
    setNoRecord,
    names,
    announce: async (isOn) => {
      setRecording(isOn);
      const isHeard = await announceRecording(isOn);
      if (isOn && !isHeard) {
        setRecording(false);
        void announceRecording(false);
      }
      return isHeard;
    },
  };
}
