'use no memo';

import { Check, Copy } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useHighlightedCode } from '#src/media/code/use-highlighted-code.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { letKeysScroll } from '../let-keys-scroll.ts';
import { useCopied } from '../use-copied.ts';
import './highlight.css';
import { renderHighlightNodes } from './render-highlight-nodes.tsx';

const COPY_CODE = messageDescriptor({ id: 'markdown.copyCode', defaultMessage: 'Copy code' });

export interface CodeBlockProps {
  readonly code: string;
  /** The language named in the message. */
  readonly lang?: string | undefined;
}

/** Rendered as plain text first. Highlighting is added later without shifting the layout. */
export function CodeBlock({ code, lang }: CodeBlockProps) {
  const highlighted = useHighlightedCode(code, lang);
  return (
    <div dir="ltr" className="group/code relative my-1 overflow-hidden rounded-md border border-line bg-wash">
      {lang && <div className="caps flex h-7.5 items-center border-b border-line ps-3">{lang}</div>}
      <pre
        ref={letKeysScroll}
        data-language={lang}
        className="overflow-x-auto px-3 py-2.5 font-mono text-sm/5 whitespace-pre [tab-size:4]"
      >
        <code className={highlighted ? 'hljs' : undefined}>
          {highlighted ? renderHighlightNodes(highlighted) : code}
        </code>
      </pre>
      <CopyButton code={code} hasLine={lang !== undefined} />
    </div>
  );
}

function CopyButton({ code, hasLine }: { readonly code: string; readonly hasLine: boolean }) {
  const { formatMessage } = useAppIntl();
  const { isCopied, copy } = useCopied(code);
  return (
    <IconButton
      label={formatMessage(isCopied ? COMMON_MESSAGES.copied : COPY_CODE)}
      className={cn(
        'absolute! inset-e-0.75 top-0.75 size-6! touch:size-8!',
        // On touch screens the button is taller than the line.
        hasLine && 'touch:-top-px',
        !hasLine && 'bg-background opacity-0 group-hover/code:opacity-100 focus-visible:opacity-100 touch:opacity-100',
      )}
      onClick={copy}
    >
      {isCopied ? <Check className="size-3.5 stroke-2" /> : <Copy className="size-3.5 stroke-2" />}
    </IconButton>
  );
}
