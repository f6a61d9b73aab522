import { Pencil, Plus, X } from 'lucide-react';
import { useState } from 'react';
import { avBrokersOf, MAX_COMMUNITY_BROKERS, normalizeBrokerUrl, probeVoiceBroker } from '#src/core/voice/brokers.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';
import { useFocusWhenBack } from '#src/shell/ui/focus/use-focus-when-back.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import { updateCommunityMetadata } from '#src/community/admin/metadata/update-community-metadata.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'communitySettingsView.voice.title', defaultMessage: 'Voice servers' },
  edit: { id: 'communitySettingsView.voice.edit', defaultMessage: 'Edit voice servers' },
  none: {
    id: 'communitySettingsView.voice.none',
    defaultMessage:
      "None set, so calls use each member's own voice server. Setting them here makes every call in this community use these, and only these.",
  },
  remove: { id: 'communitySettingsView.voice.remove', defaultMessage: 'Remove {server}' },
  add: { id: 'communitySettingsView.voice.add', defaultMessage: 'Add voice server' },
  max: {
    id: 'communitySettingsView.voice.max',
    defaultMessage: 'Up to {max} voice servers; past that, clients trim the list.',
  },
  exclusiveHint: {
    id: 'communitySettingsView.voice.exclusiveHint',
    defaultMessage:
      "Calls use only these, spread across them by channel. Members' own voice servers are ignored here, so if none of these answer, calls can't start. Leave it empty to let every member use their own.",
  },
  save: { id: 'communitySettingsView.voice.save', defaultMessage: 'Save voice servers' },
});
const OUTCOMES = messageDescriptorMap({
  invalid: {
    id: 'communitySettingsView.voice.invalid',
    defaultMessage: 'Enter an https address, such as {sample}.',
  },
  unreachable: {
    id: 'communitySettingsView.voice.unreachable',
    defaultMessage:
      "{host} didn't answer the voice-server probe. It stays in the list, but members will skip past it until it does.",
  },
  updated: { id: 'communitySettingsView.voice.updated', defaultMessage: 'Voice servers updated' },
  cleared: { id: 'communitySettingsView.voice.cleared', defaultMessage: 'Voice servers cleared' },
  clearedDescription: {
    id: 'communitySettingsView.voice.clearedDescription',
    defaultMessage: 'Members will use their own configured voice server.',
  },
  failed: { id: 'communitySettingsView.voice.failed', defaultMessage: "Couldn't update the voice servers." },
});
const SAMPLE = 'https://voice.example.org';

/** The servers for the community's calls. */
export function VoiceServersSection() {
  const { formatMessage } = useAppIntl();
  const { can, control, isDissolved } = useCommunityPage();
  const [isEditing, setEditing] = useState(false);
  const editButton = useFocusWhenBack(isEditing);
  const brokers = avBrokersOf(control?.metadata);
  const canManage = can.manageMetadata && !isDissolved;
  if (brokers.length === 0 && !canManage) return null;
  return (
    <section tabIndex={-1} aria-label={formatMessage(MESSAGES.title)} className="grid grid-cols-1 gap-3">
      <div className="flex items-center justify-between">
        <h2 className="font-semibold">{formatMessage(MESSAGES.title)}</h2>
        {canManage && !isEditing && (
          <IconButton
            ref={editButton}
            label={formatMessage(MESSAGES.edit)}
            onClick={({ currentTarget }) => {
              // The button disappears, so the section takes the focus.
              currentTarget.closest('section')?.focus({ preventScroll: true });
              setEditing(true);
            }}
          >
            <Pencil />
          </IconButton>
        )}
      </div>
      {isEditing && <VoiceServersEditor brokers={brokers} onClose={() => setEditing(false)} />}
      {!isEditing && brokers.length === 0 && (
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.none)}</p>
      )}
      {!isEditing && brokers.length > 0 && (
        <ul className="settings-panel">
          {brokers.map((server) => (
            <li key={server} className="min-h-11 px-3 py-2.5 wrap-anywhere">
              {server}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

interface VoiceServersEditorProps {
  readonly brokers: readonly string[];
  readonly onClose: () => void;
}

function VoiceServersEditor({ brokers, onClose }: VoiceServersEditorProps) {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { mutateAsync: update } = useCommunityChange(community, updateCommunityMetadata);
  const { error: failure, isRunning: isSaving, run } = useRun(formatMessage(OUTCOMES.failed));
  const [servers, setServers] = useState(brokers);
  const [text, setText] = useState('');
  const [isProbing, setProbing] = useState(false);
  const [isInvalid, setInvalid] = useState(false);
  const [silent, setSilent] = useState<string>();
  const isBusy = isSaving || isProbing;
  const error = isInvalid ? formatMessage(OUTCOMES.invalid, { sample: SAMPLE }) : failure;

  const add = async () => {
    setSilent(undefined);
    const typed = text.trim();
    const server = normalizeBrokerUrl(/^[a-z][a-z\d+.-]*:\/\//i.test(typed) ? typed : `https://${typed}`);
    setInvalid(!server);
    if (!server || isBusy) return;
    if (!servers.includes(server)) {
      setProbing(true);
      const isThere = await probeVoiceBroker(server);
      setProbing(false);
      setServers((known) => [...known, server]);
      if (!isThere) setSilent(server);
    }
    setText('');
  };
  const save = async () => {
    if (servers.join() === brokers.join()) return onClose();
    const reason = await run(() => update({ av_brokers: servers }));
    if (reason !== undefined) return undefined;
    const isEmpty = servers.length === 0;
    toast({
      title: formatMessage(isEmpty ? OUTCOMES.cleared : OUTCOMES.updated),
      ...(isEmpty && { description: formatMessage(OUTCOMES.clearedDescription) }),
    });
    return onClose();
  };

  return (
    <>
      <ul ref={keepFocusInList} className="settings-panel empty:hidden">
        {servers.map((server) => (
          <li key={server} className="flex min-h-11 items-center gap-2 ps-3 pe-1">
            <span className="min-w-0 flex-1 wrap-anywhere">{server}</span>
            <IconButton
              label={formatMessage(MESSAGES.remove, { server })}
              disabled={isBusy}
              onClick={() => setServers(servers.filter((each) => each !== server))}
            >
              <X />
            </IconButton>
          </li>
        ))}
      </ul>
      {servers.length < MAX_COMMUNITY_BROKERS ? (
        <form
          className="flex gap-2"
          onSubmit={(event) => {
            event.preventDefault();
            void add();
          }}
        >
          <Input
            value={text}
            inputMode="url"
            autoComplete="off"
            aria-label={formatMessage(MESSAGES.add)}
            aria-invalid={isInvalid}
            placeholder={SAMPLE}
            readOnly={isBusy}
            className="min-w-0 flex-1"
            onChange={(event) => setText(event.currentTarget.value)}
          />
          <Button type="submit" icon={<Plus className="size-4" />} busy={isProbing} disabled={isSaving || !text.trim()}>
            {formatMessage(MESSAGES.add)}
          </Button>
        </form>
      ) : (
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.max, { max: MAX_COMMUNITY_BROKERS })}</p>
      )}
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.exclusiveHint)}</p>
      {error && <Alert variant="destructive">{error}</Alert>}
      {silent && (
        <p role="status" className="text-sm text-warning">
          {formatMessage(OUTCOMES.unreachable, { host: silent.replace('https://', '') })}
        </p>
      )}
      <div className="flex justify-end gap-2">
        <Button variant="ghost" disabled={isSaving} onClick={onClose}>
          {formatMessage(COMMON_MESSAGES.cancel)}
        </Button>
        <Button variant="primary" busy={isSaving} disabled={isProbing} onClick={() => void save()}>
          {formatMessage(MESSAGES.save)}
        </Button>
      </div>
    </>
  );
}
