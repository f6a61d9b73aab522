import { MonitorUp } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import { openDesktopScreenCaptureSettings } from '#src/core/desktop/desktop-access.ts';
import type { LinuxShareAudioSelection, LinuxShareAudioSources, ScreenSource } from '#src/core/desktop/types.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFullscreenElement } from '#src/shell/gestures/use-fullscreen-element.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { ChromeDialogContent, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { PortalContainerContext } from '#src/shell/ui/overlays/portal-container.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { skipNextLinuxShareAudio, startLinuxShareAudio } from './linux-share-audio.ts';
import { canOpenScreenCaptureSettings, type PickRequest, watchPickRequests } from './pick-requests.ts';

const MESSAGES = messageDescriptorMap({
  dialogTitle: { id: 'screenSharePicker.dialogTitle', defaultMessage: 'Share your screen' },
  title: { id: 'screenSharePicker.title', defaultMessage: 'share your screen' },
  description: {
    id: 'screenSharePicker.description',
    defaultMessage: 'Choose a screen or window and, on Linux, the audio to share.',
  },
  openSettings: { id: 'screenSharePicker.openSettings', defaultMessage: 'Open Screen Recording settings' },
});
const AUDIO = messageDescriptorMap({
  shareAudio: { id: 'screenSharePicker.shareAudio', defaultMessage: 'Share audio' },
  chooseAudio: { id: 'screenSharePicker.chooseAudio', defaultMessage: 'Choose audio' },
  entireSystem: { id: 'screenSharePicker.entireSystem', defaultMessage: 'Entire system' },
  noAudio: { id: 'screenSharePicker.noAudio', defaultMessage: 'No audio' },
  unavailable: {
    id: 'screenSharePicker.audioUnavailable',
    defaultMessage: 'Application audio is unavailable in this Linux session.',
  },
  failed: {
    id: 'screenSharePicker.audioFailed',
    defaultMessage: 'Application audio could not be started. Choose No audio or try again.',
  },
});
const PROBLEMS = messageDescriptorMap({
  'no-sources': {
    id: 'screenSharePicker.noSources',
    defaultMessage: 'No screens or windows are available to share.',
  },
  'mac-denied': {
    id: 'screenSharePicker.macDenied',
    defaultMessage: 'OSTREL needs Screen Recording permission in macOS Privacy & Security.',
  },
  failed: {
    id: 'screenSharePicker.pickerFailed',
    defaultMessage:
      "OSTREL couldn't open the system screen picker. Check your operating system's screen-capture permission or picker service and try again.",
  },
});

/** "system", "none", or "app:" followed by a source's id. */
type AudioChoice = string;

/** Lets the user choose what to share when the desktop shell asks. */
export function ScreenSharePicker() {
  const [request, setRequest] = useState<PickRequest>();
  useEffect(() => watchPickRequests(setRequest), []);
  return request && <PickDialog key={request.number} request={request} />;
}

function PickDialog({ request: { sources, audio, problem, answer } }: { readonly request: PickRequest }) {
  const { formatMessage } = useAppIntl();
  const [audioChoice, setAudioChoice] = useState<AudioChoice>('system');
  const [hasAudioFailed, setAudioFailed] = useState(false);
  const [isBusy, setBusy] = useState(false);

  const pick = async ({ id }: ScreenSource) => {
    if (isBusy) return;
    setBusy(true);
    setAudioFailed(false);
    if (!audio?.supported || audioChoice === 'none') skipNextLinuxShareAudio();
    else if (!(await startLinuxShareAudio(audioSelection(audioChoice)))) {
      setAudioFailed(true);
      setBusy(false);
      return;
    }
    answer(id);
  };

  return (
    <PortalContainerContext value={useFullscreenElement()}>
      <Dialog open onOpenChange={(isOpen) => !isOpen && answer(null)}>
        <ChromeDialogContent title={formatMessage(MESSAGES.dialogTitle)} className="max-w-2xl">
          <ChromeDialogHeader
            icon={<MonitorUp />}
            title={formatMessage(MESSAGES.title)}
            description={formatMessage(MESSAGES.description)}
          />
          {problem && <ErrorLine className="justify-center">{formatMessage(PROBLEMS[problem])}</ErrorLine>}
          {problem === 'mac-denied' && canOpenScreenCaptureSettings() && (
            <Button onClick={() => void openDesktopScreenCaptureSettings()}>
              {formatMessage(MESSAGES.openSettings)}
            </Button>
          )}
          {sources.length > 0 && (
            <div className="grid grid-cols-2 gap-2 sm:grid-cols-3">
              {sources.map((source) => (
                <SourceButton key={source.id} source={source} disabled={isBusy} onPick={() => void pick(source)} />
              ))}
            </div>
          )}
          {audio && (
            <AudioSection
              sources={audio}
              choice={audioChoice}
              disabled={isBusy}
              hasFailed={hasAudioFailed}
              onChoose={setAudioChoice}
            />
          )}
        </ChromeDialogContent>
      </Dialog>
    </PortalContainerContext>
  );
}

const audioSelection = (choice: AudioChoice): LinuxShareAudioSelection =>
  choice === 'system' ? { mode: 'system' } : { mode: 'applications', sourceIds: [choice.slice('app:'.length)] };

interface SourceButtonProps {
  readonly source: ScreenSource;
  readonly disabled: boolean;
  readonly onPick: () => void;
}

function SourceButton({ source: { name, thumbnail, appIcon }, disabled, onPick }: SourceButtonProps) {
  return (
    <button
      type="button"
      disabled={disabled}
      onClick={onPick}
      className="grid gap-1.5 rounded-md p-1.5 text-start text-sm hover:bg-wash-2 disabled:opacity-50"
    >
      <span className="block aspect-video overflow-hidden rounded-sm bg-wash">
        {thumbnail && <img src={thumbnail} alt="" className="size-full object-contain" />}
      </span>
      <span className="flex min-w-0 items-center gap-1.5">
        {appIcon && <img src={appIcon} alt="" className="size-4 flex-none" />}
        <span className="truncate">{name}</span>
      </span>
    </button>
  );
}

interface AudioSectionProps {
  readonly sources: LinuxShareAudioSources;
  readonly choice: AudioChoice;
  readonly disabled: boolean;
  readonly hasFailed: boolean;
  readonly onChoose: (choice: AudioChoice) => void;
}

function AudioSection({ sources, choice, disabled, hasFailed, onChoose }: AudioSectionProps) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  return (
    <div className="grid gap-1.5">
      <Label id={id}>{formatMessage(AUDIO.shareAudio)}</Label>
      {sources.supported ? (
        <Select value={choice} onValueChange={onChoose} disabled={disabled}>
          <SelectTrigger aria-labelledby={id}>
            <SelectValue placeholder={formatMessage(AUDIO.chooseAudio)} />
          </SelectTrigger>
          <SelectContent>
            <SelectItem value="system">{formatMessage(AUDIO.entireSystem)}</SelectItem>
            {sources.sources.map((source) => (
              <SelectItem key={source.id} value={`app:${source.id}`}>
                {source.name}
              </SelectItem>
            ))}
            <SelectItem value="none">{formatMessage(AUDIO.noAudio)}</SelectItem>
          </SelectContent>
        </Select>
      ) : (
        <p className="text-sm text-muted-foreground">{sources.reason ?? formatMessage(AUDIO.unavailable)}</p>
      )}
      {hasFailed && <ErrorLine>{formatMessage(AUDIO.failed)}</ErrorLine>}
    </div>
  );
}
