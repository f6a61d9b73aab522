// Records a call after the participants have been informed, and saves the result.
import { deviceMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { RecordingDestination, RecordingExport } from '#src/media/recording/export-recording.ts';
import type { RecordingLabel } from '#src/media/recording/types.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { CallRecording, RecordingError } from './call-recording.ts';
import { RECORDING_STOPPED } from './messages.ts';
import type { CallRecorderValue } from './recorder-context.ts';
import type { RecordingSettings } from './recording-settings.ts';
import type { RecordingSource } from './recording-sources.ts';

const MESSAGES = messageDescriptorMap({
  startFailed: { id: 'callRecorder.startFailed', defaultMessage: "Couldn't start recording" },
  announceFailed: {
    id: 'callRecorder.announceFailed',
    defaultMessage: "Couldn't tell the others in the call that you're recording, so nothing was recorded.",
  },
  quota: { id: 'callRecorder.quota', defaultMessage: 'This device ran out of storage space.' },
});

const loadSaving = lazyModule('elsewhere', () => import('./save-recording.ts'));

/** The room to be recorded. */
export interface RecordedRoom {
  /** Resolves to whether the participants could be informed. */
  readonly announce: (isOn: boolean) => Promise<boolean>;
  readonly names: () => { readonly host: string; readonly channel: string } | undefined;
}

export type RecorderState = Pick<CallRecorderValue, 'status' | 'startedAtMs' | 'capturing'>;

interface CurrentRecording {
  readonly recording: CallRecording;
  readonly label: RecordingLabel;
  readonly destination: RecordingDestination;
}

const NOBODY: ReadonlySet<string> = new Set();
const IDLE: RecorderState = { status: 'idle', startedAtMs: undefined, capturing: NOBODY };

export class CallRecorder {
  #state = IDLE;
  readonly #changes = new Listeners();
  #room: RecordedRoom | undefined;
  #current: CurrentRecording | undefined;

  readonly read = (): RecorderState => this.#state;
  readonly subscribe = (listener: () => void): Release => this.#changes.subscribe(listener);

  /** Use this room until released. The release saves a recording in progress. */
  attend(room: RecordedRoom): Release {
    this.#room = room;
    return () => {
      this.#room = undefined;
      void this.stop();
    };
  }

  async start({ format, mode, template }: RecordingSettings, destination: RecordingDestination): Promise<void> {
    const room = this.#room;
    const names = room?.names();
    if (!room || !names || this.#state.status !== 'idle') return;
    this.#show({ status: 'starting' });
    let recording: CallRecording | undefined;
    try {
      recording = await CallRecording.prepare(mode, format);
      const isAnnounced = this.#room === room && (await room.announce(true));
      if (this.#room === room && !isAnnounced) throw new RecordingError(translate(MESSAGES.announceFailed));
    } catch (error) {
      recording?.abort();
      this.#show(IDLE);
      toastFailure(translate(MESSAGES.startFailed), error);
      return;
    }
    if (this.#room !== room) {
      // The user has left the call meanwhile.
      recording.abort();
      void room.announce(false);
      this.#show(IDLE);
      return;
    }
    const startedAtMs = deviceMs();
    const label = { format, template, perUser: mode === 'multichannel', ...names, startedAtMs };
    this.#current = { recording, label, destination };
    recording.begin(label, (error) => this.#break(error));
    this.#show({ status: 'recording', startedAtMs });
  }

  /** Records exactly these voices. */
  setSources(sources: readonly RecordingSource[]): void {
    if (!this.#current) return;
    const { recording } = this.#current;
    recording.setSources(sources);
    const capturing = recording.capturing();
    if ([...capturing].join() !== [...this.#state.capturing].join()) this.#show({ capturing });
  }

  /** Stops and saves the recording. */
  async stop(): Promise<void> {
    const current = this.#current;
    if (!current) return;
    this.#current = undefined;
    this.#show({ status: 'saving', capturing: NOBODY });
    const finished = this.#finish(current);
    try {
      const { saveRecording } = await loadSaving();
      await saveRecording(finished);
    } finally {
      this.#show(IDLE);
    }
  }

  async #finish({ recording, ...wishes }: CurrentRecording): Promise<RecordingExport> {
    try {
      return { id: recording.id, ...(await recording.stop()), ...wishes };
    } finally {
      void this.#room?.announce(false);
    }
  }

  #break({ message, quota }: RecordingError): void {
    const description = quota ? translate(MESSAGES.quota) : message;
    toast({ title: translate(RECORDING_STOPPED), description, variant: 'destructive' });
    void this.stop();
  }

  #show(change: Partial<RecorderState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changes.notify();
  }
}
