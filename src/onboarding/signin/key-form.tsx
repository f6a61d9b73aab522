import { Ellipsis, FileKey, ScanQrCode, SquareArrowOutUpRight } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState, type ChangeEvent, type SubmitEvent } from 'react';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button, type ButtonVariant } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { getCurrentUser } from '#src/accounts/login/current-user.ts';
import { findKeyInBrowser } from '../backup/browser-passwords.ts';
import type { Attempt } from './extension-login.tsx';
import { LoginNotKeptError } from './log-in.ts';
import { useLoginActions } from './use-login-actions.ts';
import { useRunSignal } from './use-run-signal.ts';

const MESSAGES = messageDescriptorMap({
  input: { id: 'loginScreen.input', defaultMessage: 'Secret key or bunker URI' },
  placeholder: { id: 'loginScreen.inputPlaceholder', defaultMessage: 'nsec1… or bunker://…' },
  moreOptions: { id: 'loginScreen.moreOptions', defaultMessage: 'More login options' },
  selectKeyFile: { id: 'loginScreen.selectKeyFile', defaultMessage: 'Select key file' },
  connectRemoteSigner: { id: 'loginScreen.connectRemoteSigner', defaultMessage: 'Connect remote signer' },
  openSignerApp: { id: 'loginScreen.openSignerApp', defaultMessage: 'Open signer app' },
  logIn: { id: 'loginScreen.logIn', defaultMessage: 'Log in' },
  loggingIn: { id: 'loginScreen.loggingIn', defaultMessage: 'Logging in…' },
});
const ERRORS = messageDescriptorMap({
  empty: { id: 'loginScreen.enterKeyOrBunker', defaultMessage: 'Please enter your secret key or bunker URI' },
  bunker: { id: 'loginScreen.bunkerFailed', defaultMessage: 'Failed to connect. Check the bunker URI.' },
  incomplete: {
    id: 'loginScreen.incompleteNsec',
    defaultMessage: "That doesn't look like a complete secret key. Check you copied the whole nsec.",
  },
  other: {
    id: 'loginScreen.enterKey',
    defaultMessage: 'Enter a secret key starting with nsec1, or a bunker:// URI.',
  },
  nsec: {
    id: 'loginScreen.nsecFailed',
    defaultMessage: "Failed to login with this key. Please check that it's correct.",
  },
  fileEmpty: { id: 'loginScreen.fileUnreadable', defaultMessage: 'Could not read file content.' },
  fileInvalid: { id: 'loginScreen.fileInvalid', defaultMessage: 'File does not contain a valid secret key.' },
  fileFailed: { id: 'loginScreen.fileReadFailed', defaultMessage: 'Failed to read file.' },
});

/** A key has 58 characters of the Bech32 alphabet. */
const isCompleteNsec = (text: string): boolean => /^nsec1[qpzry9x8gf2tvdw0s3jn54khce6mua7l]{58}$/.test(text);

/** Finds mistakes before trying to log in. */
function keyTextError(text: string): MessageDescriptor | undefined {
  if (!text) return ERRORS.empty;
  if (text.startsWith('bunker://') || isCompleteNsec(text)) return undefined;
  return text.startsWith('nsec1') ? ERRORS.incomplete : ERRORS.other;
}

export interface KeyFormProps {
  readonly busy: boolean;
  /** Another login is running. */
  readonly disabled: boolean;
  readonly variant: ButtonVariant;
  readonly attempt: Attempt;
  readonly onConnectSigner: () => void;
  readonly onOpenSignerApp: () => void;
}

/** For a secret key or a signer's link. The key can also come from a file. */
export function KeyForm({ busy, disabled, variant, attempt, onConnectSigner, onOpenSignerApp }: KeyFormProps) {
  const { formatMessage } = useAppIntl();
  const actions = useLoginActions();
  const bunkerRun = useRunSignal();
  const [text, setText] = useState('');
  const [error, setError] = useState<MessageDescriptor | string>();
  const [isReadingFile, setIsReadingFile] = useState(false);
  const input = useRef<HTMLInputElement>(null);
  const file = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // On touch screens, the keyboard would cover the other options.
    if (matchMedia('(pointer: fine)').matches) input.current?.focus();
  }, []);

  const logIn = async (action: () => Promise<void>, failure: MessageDescriptor) => {
    setError(undefined);
    try {
      await attempt(action);
    } catch (cause) {
      // Other error messages are for developers.
      setError(cause instanceof LoginNotKeptError ? cause.message : failure);
    }
  };
  const logInWithKey = (nsec: string) => logIn(() => actions.nsec(nsec), ERRORS.nsec);
  const tryStoredKey = useEffectEvent(async (isWanted: () => boolean) => {
    if (getCurrentUser().user) return;
    const nsec = await findKeyInBrowser();
    if (nsec && isCompleteNsec(nsec) && isWanted()) await logInWithKey(nsec);
  });
  useEffect(() => {
    let isOpen = true;
    const timer = setTimeout(() => void tryStoredKey(() => isOpen));
    return () => {
      isOpen = false;
      clearTimeout(timer);
    };
  }, []);
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    const entered = text.trim();
    const mistake = keyTextError(entered);
    if (mistake) setError(mistake);
    else if (isCompleteNsec(entered)) void logInWithKey(entered);
    else void logIn(() => actions.bunker(entered, bunkerRun.start()), ERRORS.bunker);
  };
  const readKeyFile = async ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    const [chosen] = currentTarget.files ?? [];
    if (!chosen) return;
    setIsReadingFile(true);
    setError(undefined);
    const content = await chosen.text().then(
      (read) => read.trim(),
      () => undefined,
    );
    currentTarget.value = ''; // Allows choosing the same file again.
    setIsReadingFile(false);
    if (content === undefined) setError(ERRORS.fileFailed);
    else if (content === '') setError(ERRORS.fileEmpty);
    else if (isCompleteNsec(content)) await logInWithKey(content);
    else setError(ERRORS.fileInvalid);
  };

  return (
    <form className="grid grid-cols-1 gap-3.5" onSubmit={submit}>
      <div>
        <div className={cn('field', error && 'hatch')} data-invalid={error ? '' : undefined}>
          <input
            ref={input}
            type="password"
            autoComplete="off"
            aria-label={formatMessage(MESSAGES.input)}
            aria-invalid={error !== undefined}
            aria-describedby={error && 'login-key-error'}
            placeholder={formatMessage(MESSAGES.placeholder)}
            value={text}
            onChange={({ currentTarget }) => {
              setText(currentTarget.value);
              setError(undefined);
            }}
            className={cn('h-full min-w-0 flex-1 outline-none', !error && 'ps-3')}
          />
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <IconButton label={formatMessage(MESSAGES.moreOptions)} className="me-0.75 touch:me-0">
                <Ellipsis />
              </IconButton>
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              <DropdownMenuItem disabled={isReadingFile} onSelect={() => file.current?.click()}>
                <FileKey />
                {formatMessage(MESSAGES.selectKeyFile)}
              </DropdownMenuItem>
              <DropdownMenuItem onSelect={onConnectSigner}>
                <ScanQrCode />
                {formatMessage(MESSAGES.connectRemoteSigner)}
              </DropdownMenuItem>
              <DropdownMenuItem onSelect={onOpenSignerApp}>
                <SquareArrowOutUpRight />
                {formatMessage(MESSAGES.openSignerApp)}
              </DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
          <input ref={file} type="file" accept=".txt" hidden onChange={(event) => void readKeyFile(event)} />
        </div>
        {error && (
          <ErrorLine id="login-key-error" className="mt-2">
            {typeof error === 'string' ? error : formatMessage(error)}
          </ErrorLine>
        )}
      </div>
      <Button
        type="submit"
        size="large"
        variant={variant}
        busy={busy}
        disabled={disabled || isReadingFile || (text.trim() === '' && !busy)}
      >
        {formatMessage(busy ? MESSAGES.loggingIn : MESSAGES.logIn)}
      </Button>
    </form>
  );
}
