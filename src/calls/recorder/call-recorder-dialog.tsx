import { Disc } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { RecordingDestination } from '#src/media/recording/export-recording.ts';
import { RECORDING_FORMATS } from '#src/media/recording/formats.ts';
import { RECORDING_NAME_VARIABLES } from '#src/media/recording/recording-names.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useCallFeatures } from '../context.ts';
import { Choice } from '../sharing/choice.tsx';
import type { RecorderState } from './call-recorder.ts';
import {
  loadRecordingSettings,
  RECORDING_MODES,
  type RecordingSettings,
  saveRecordingSettings,
} from './recording-settings.ts';
import { canPickRecordingFolder, isOpusRecordingSupported, pickRecordingFolder } from './recording-support.ts';
import { useElapsedClock } from './use-elapsed-clock.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'callRecorder.title', defaultMessage: 'Record call' },
  heading: { id: 'callRecorder.heading', defaultMessage: 'record call' },
  description: {
    id: 'callRecorder.description',
    defaultMessage:
      "Everyone in the call sees that you're recording. Anyone who blocks recording, or whom the call can't verify, is left out of it.",
  },
  capturingCount: {
    id: 'callRecorder.capturingCount',
    defaultMessage: '{count, plural, one {# voice} other {# voices}}',
  },
  templateHelp: {
    id: 'callRecorder.templateHelp',
    defaultMessage: '{variables} are filled in for each file; / makes folders.',
  },
  downloads: { id: 'callRecorder.downloads', defaultMessage: 'Your downloads' },
  chooseFolder: { id: 'callRecorder.chooseFolder', defaultMessage: 'Choose folder' },
  savedOnStop: {
    id: 'callRecorder.savedOnStop',
    defaultMessage: 'The files are saved to this device when you stop.',
  },
  notRecorded: { id: 'callRecorder.notRecorded', defaultMessage: "Won't be recorded:" },
  stop: { id: 'callRecorder.stop', defaultMessage: 'Stop recording' },
  start: { id: 'callRecorder.start', defaultMessage: 'Start recording' },
});
const LABELS = messageDescriptorMap({
  mode: { id: 'callRecorder.label.mode', defaultMessage: 'Mode' },
  format: { id: 'callRecorder.label.format', defaultMessage: 'Format' },
  template: { id: 'callRecorder.label.template', defaultMessage: 'File names' },
  saveTo: { id: 'callRecorder.label.saveTo', defaultMessage: 'Save to' },
});
const MODES = messageDescriptorMap({
  multichannel: { id: 'callRecorder.mode.multichannel', defaultMessage: 'One file per person' },
  mixdown: { id: 'callRecorder.mode.mixdown', defaultMessage: 'One mixed file' },
});
const FORMATS = messageDescriptorMap({
  flac: { id: 'callRecorder.format.flac', defaultMessage: 'FLAC: lossless, compressed' },
  wav: { id: 'callRecorder.format.wav', defaultMessage: 'WAV: uncompressed, 24-bit' },
  opus: { id: 'callRecorder.format.opus', defaultMessage: 'Opus: small, lossy' },
  au: { id: 'callRecorder.format.au', defaultMessage: 'AU: uncompressed, 32-bit float' },
});

export interface CallRecorderDialogProps extends RecorderState {
  readonly open: boolean;
  readonly onOpenChange: (isOpen: boolean) => void;
  readonly onStart: (settings: RecordingSettings, destination: RecordingDestination) => void;
  readonly onStop: () => void;
}

/** Stays mounted while closed, because the chosen folder is kept for the whole call. */
export function CallRecorderDialog({ open, onOpenChange, onStart, onStop, ...state }: CallRecorderDialogProps) {
  const { formatMessage } = useAppIntl();
  const [settings, setSettings] = useState(loadRecordingSettings);
  const [folder, setFolder] = useState<FileSystemDirectoryHandle>();
  const [hasOpus, setHasOpus] = useState(false);
  useEffect(() => void isOpusRecordingSupported().then(setHasOpus), []);
  // The stored choice isn't changed, for browsers that support it.
  const format = settings.format === 'opus' && !hasOpus ? 'flac' : settings.format;
  const change = (choice: Partial<RecordingSettings>) => {
    const next = { ...settings, ...choice };
    setSettings(next);
    saveRecordingSettings(next);
  };
  const start = () =>
    onStart({ ...settings, format }, folder ? { kind: 'folder', handle: folder } : { kind: 'download' });

  const { status } = state;
  const disabled = status !== 'idle';
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title)} contentClassName="grid gap-4">
        <ChromeDialogHeader
          icon={<Disc />}
          title={formatMessage(MESSAGES.heading)}
          description={formatMessage(MESSAGES.description)}
        />
        <Clock {...state} />
        <div className="grid gap-1.5">
          <span aria-hidden className="font-medium">
            {formatMessage(LABELS.mode)}
          </span>
          <SegmentedChoice
            label={formatMessage(LABELS.mode)}
            options={RECORDING_MODES.map((value) => ({ value, label: formatMessage(MODES[value]) }))}
            value={settings.mode}
            onChange={(mode) => change({ mode })}
            disabled={disabled}
          />
        </div>
        <Choice
          label={formatMessage(LABELS.format)}
          value={format}
          options={RECORDING_FORMATS.map((value) => ({
            value,
            label: formatMessage(FORMATS[value]),
            disabled: value === 'opus' && !hasOpus,
          }))}
          onChange={(next) => change({ format: next })}
          disabled={disabled}
        />
        <TemplateField value={settings.template} onChange={(template) => change({ template })} disabled={disabled} />
        {canPickRecordingFolder() ? (
          <FolderChoice {...{ folder, disabled }} onPick={setFolder} />
        ) : (
          <p className="text-muted-foreground">{formatMessage(MESSAGES.savedOnStop)}</p>
        )}
        <LeftOut />
        <ChromeDialogFooter>
          {status === 'recording' || status === 'saving' ? (
            <Button busy={status === 'saving'} onClick={onStop}>
              {formatMessage(MESSAGES.stop)}
            </Button>
          ) : (
            <Button variant="destructive" busy={status === 'starting'} onClick={start}>
              {formatMessage(MESSAGES.start)}
            </Button>
          )}
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}

function Clock({ capturing, startedAtMs, status }: RecorderState) {
  const { formatMessage } = useAppIntl();
  const isRecording = status === 'recording';
  return (
    <p className="text-center">
      <span className={cn('num text-2xl', isRecording ? 'text-destructive' : 'text-muted-foreground')}>
        {useElapsedClock(startedAtMs)}
      </span>
      {isRecording && (
        <span className="block text-muted-foreground">
          {formatMessage(MESSAGES.capturingCount, { count: capturing.size })}
        </span>
      )}
    </p>
  );
}

interface TemplateFieldProps {
  readonly value: string;
  readonly onChange: (template: string) => void;
  readonly disabled: boolean;
}

function TemplateField({ disabled, onChange, value }: TemplateFieldProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  return (
    <div className="grid gap-1.5">
      <Label htmlFor={id}>{formatMessage(LABELS.template)}</Label>
      <Input
        id={id}
        aria-describedby={`${id}-hint`}
        spellCheck={false}
        autoComplete="off"
        value={value}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
        disabled={disabled}
      />
      <p id={`${id}-hint`} className="text-sm text-muted-foreground">
        {formatMessage(MESSAGES.templateHelp, { variables: RECORDING_NAME_VARIABLES.join(' ') })}
      </p>
    </div>
  );
}

interface FolderChoiceProps {
  readonly folder: FileSystemDirectoryHandle | undefined;
  readonly disabled: boolean;
  readonly onPick: (folder: FileSystemDirectoryHandle) => void;
}

function FolderChoice({ disabled, folder, onPick }: FolderChoiceProps) {
  const { formatMessage } = useAppIntl();
  const pick = async () => {
    try {
      const picked = await pickRecordingFolder();
      if (picked) onPick(picked);
    } catch (error) {
      console.warn('call recording: folder picker failed', error);
    }
  };
  return (
    <div className="flex items-center gap-3">
      <div className="grid min-w-0 flex-1">
        <span className="font-medium">{formatMessage(LABELS.saveTo)}</span>
        <span className="truncate text-muted-foreground">{folder?.name ?? formatMessage(MESSAGES.downloads)}</span>
      </div>
      <Button size="small" disabled={disabled} onClick={() => void pick()}>
        {formatMessage(MESSAGES.chooseFolder)}
      </Button>
    </div>
  );
}

function LeftOut() {
  const { formatMessage } = useAppIntl();
  const refusing = [...(useCallFeatures().recording?.refusing ?? [])];
  if (refusing.length === 0) return null;
  return (
    <div>
      <p className="font-medium">{formatMessage(MESSAGES.notRecorded)}</p>
      <ul className="text-muted-foreground">
        {refusing.map((pubkey) => (
          <li key={pubkey}>
            <UserName pubkey={pubkey} />
          </li>
        ))}
      </ul>
    </div>
  );
}
