import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useState, type ReactNode } from 'react';
import { VOICE_BROKERS_KEY } from '#src/calls/signals/use-voice-token.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { TAVRINE_AV_SERVERS } from '#src/core/config/build-config.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { getPreferredVoiceServer, setPreferredVoiceServer } from '#src/core/voice/preferred-server.ts';
import { firstReachable, preferredVoiceServerOrigin } from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';

const TEXTS = messageDescriptorMap({
  voiceServer: { id: 'voiceDeviceSettings.voiceServer', defaultMessage: 'Voice server' },
  about: { id: 'voiceDeviceSettings.aboutVoiceServer', defaultMessage: 'About the voice server' },
  help: {
    id: 'voiceDeviceSettings.voiceServerHelp',
    defaultMessage:
      'Used for direct-message calls and for communities that set no voice servers of their own; a community that sets them uses only those, and this is ignored there. A custom address replaces the built-in OSTREL voice servers on every synced client.',
  },
  leaveEmptyDefault: {
    id: 'voiceDeviceSettings.leaveEmptyDefault',
    defaultMessage: 'Leave empty for the default ({server}).',
  },
  invalid: {
    id: 'voiceDeviceSettings.invalidServer',
    defaultMessage: 'Not a valid server address. Enter a host name such as voice.example.org; only https is accepted.',
  },
  checking: { id: 'voiceDeviceSettings.checkingServer', defaultMessage: 'Checking voice server…' },
  reachable: { id: 'voiceDeviceSettings.serverReachable', defaultMessage: 'Voice server reachable: {server}' },
  unreachable: {
    id: 'voiceDeviceSettings.serverUnreachable',
    defaultMessage: 'No voice server reachable, so calls can’t start. Check the address or your connection.',
  },
});

const STATUS_KEY = ['voice-server-status'];
const STATUS_FRESH_MS = 60_000;

/** The server that provides rooms for calls, unless a community specifies one. */
export function VoiceServerRow() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const queryClient = useQueryClient();
  const preferred = useSetting('preferredVoiceServer');
  const [typed, setTyped] = useState(preferred);
  const [shown, setShown] = useState(preferred);
  // Another device may have changed the setting.
  if (shown !== preferred) {
    setShown(preferred);
    setTyped(preferred);
  }
  const [builtIn] = TAVRINE_AV_SERVERS;
  const save = () => {
    setPreferredVoiceServer(typed);
    const saved = getPreferredVoiceServer();
    setTyped(saved);
    if (saved !== preferred) updateConfig((current) => ({ ...current, preferredVoiceServer: saved }));
    for (const queryKey of [VOICE_BROKERS_KEY, STATUS_KEY]) void queryClient.invalidateQueries({ queryKey });
  };
  const name = formatMessage(TEXTS.voiceServer);
  return (
    <SettingsRow>
      <div className="grid flex-1 gap-2">
        <span className="flex items-center gap-1 font-medium">
          {name}
          <SettingsInfo label={formatMessage(TEXTS.about)}>{formatMessage(TEXTS.help)}</SettingsInfo>
        </span>
        <Input
          type="url"
          aria-label={name}
          className="font-mono md:text-sm"
          placeholder={builtIn ?? 'https://your-voice-host'}
          autoCapitalize="none"
          autoComplete="off"
          autoCorrect="off"
          spellCheck={false}
          value={typed}
          onChange={(event) => setTyped(event.currentTarget.value)}
          onBlur={save}
          onKeyDown={(event) => {
            if (event.key === 'Enter') event.currentTarget.blur();
          }}
        />
        <div className="text-sm text-muted-foreground">
          <p role="status">
            <ServerStatus preferred={preferred} />
          </p>
          {builtIn && <p>{formatMessage(TEXTS.leaveEmptyDefault, { server: builtIn })}</p>}
        </div>
      </div>
    </SettingsRow>
  );
}

function ServerStatus({ preferred }: { readonly preferred: string }): ReactNode {
  const { formatMessage } = useAppIntl();
  const origin = preferredVoiceServerOrigin(preferred);
  const isWrong = preferred !== '' && !origin;
  const servers = origin ? [origin] : TAVRINE_AV_SERVERS;
  const { data: server } = useQuery({
    queryKey: [...STATUS_KEY, servers.join(',')],
    queryFn: async ({ signal }) => (await firstReachable(servers, signal)) ?? null,
    staleTime: STATUS_FRESH_MS,
    enabled: !isWrong,
  });
  const problem = isWrong ? TEXTS.invalid : server === null && TEXTS.unreachable;
  if (problem) return <ErrorLine role={undefined}>{formatMessage(problem)}</ErrorLine>;
  return server ? formatMessage(TEXTS.reachable, { server }) : formatMessage(TEXTS.checking);
}
