'use no memo';

import { Component, type ErrorInfo, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { BootSplash } from '../status/boot-splash.tsx';
import { Button } from '../inputs/button.tsx';
import {
  clearChunkReloadFlag,
  errorText,
  isStaleChunkError,
  reloadFromServer,
  reloadOnceForStaleChunk,
} from './stale-build.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'errorBoundary.title', defaultMessage: 'Something went wrong' },
  description: {
    id: 'errorBoundary.description',
    defaultMessage: "The app hit an unexpected error and couldn't continue. Reloading usually clears it.",
  },
  reload: { id: 'errorBoundary.reload', defaultMessage: 'Reload' },
});

interface Failure {
  readonly error: unknown;
  /** The page may reload, because a newer build has replaced this one. */
  readonly mayReload: boolean;
}

interface ErrorBoundaryProps {
  readonly children: ReactNode;
}

/** Wraps the whole interface: a rendering error leads to an error screen instead of a blank page. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { readonly failure?: Failure }> {
  override readonly state: { readonly failure?: Failure } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error, mayReload: isStaleChunkError(error) } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error(error, componentStack);
    if (isStaleChunkError(error) && !reloadOnceForStaleChunk()) this.setState({ failure: { error, mayReload: false } });
  }

  override render() {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return failure.mayReload ? <BootSplash /> : <ErrorScreen error={failure.error} />;
  }
}

/** Also used outside the language provider, and if the interface couldn't start at all. */
export function ErrorScreen({ error }: { readonly error: unknown }) {
  const reload = () => {
    clearChunkReloadFlag();
    reloadFromServer();
  };
  return (
    <div role="alert" className="fixed inset-0 z-1000 grid place-content-center gap-4 bg-background p-6 text-center">
      <h1 className="text-xl font-semibold">{translate(MESSAGES.title)}</h1>
      <p className="max-w-96 text-balance text-muted-foreground">{translate(MESSAGES.description)}</p>
      <pre className="max-h-40 max-w-96 overflow-auto rounded-md border border-line bg-wash p-3 text-start font-mono text-sm whitespace-pre-wrap select-text">
        {errorText(error)}
      </pre>
      <Button variant="primary" className="justify-self-center" onClick={reload}>
        {translate(MESSAGES.reload)}
      </Button>
    </div>
  );
}
