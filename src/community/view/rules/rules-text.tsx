import type { ReactNode } from 'react';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { InlineCode } from '#src/chat/render/content/code/inline-code.tsx';
import { renderInlineNodes } from '#src/chat/render/content/inline/render-inline-nodes.tsx';
import { MarkdownLink, PlainLink } from '#src/chat/render/content/links/plain-link.tsx';
import { parseInlineMarkdown } from '#src/chat/render/text/markdown/parse-inline-markdown.ts';
import type { InlineToken } from '#src/chat/render/text/types.ts';
import { cleanImportedRulesText } from './community-rules.ts';

const HEADING = /^#{1,3}\s+(.+)$/;
const ITEM = /^\s*([-*•]|\d+[.)])\s+(.+)$/;
/** Matches code, a link with its own text, or a plain URL. */
const PIECE = /`([^`]+)`|\[([^[\]]+)\]\((https?:\/\/[^\s()]+)\)|(https?:\/\/[^\s<>]*[^\s<>.,;:!?)\]'"*_~])/g;

/** Rules as people write them: headings, lists and paragraphs, each on a line of its own. */
export function RulesText({ text }: { readonly text: string }) {
  return (
    <div className="flex flex-col gap-2 text-start text-sm leading-relaxed wrap-anywhere">
      {cleanImportedRulesText(text)
        .split('\n')
        .map((line, index) => (
          <RulesLine key={`r${index}`} line={line.trimEnd()} />
        ))}
    </div>
  );
}

function RulesLine({ line }: { readonly line: string }) {
  const [, heading] = HEADING.exec(line) ?? [];
  const [, mark = '', item] = ITEM.exec(line) ?? [];
  if (heading) return <p className="mt-2 font-bold first:mt-0">{renderWords(heading)}</p>;
  if (item) {
    return (
      <div className="flex gap-2">
        <span className="flex-none text-muted-foreground tabular-nums">{/\d/.test(mark) ? mark : '•'}</span>
        <span className="min-w-0">{renderWords(item)}</span>
      </div>
    );
  }
  return line ? <p>{renderWords(line)}</p> : null;
}

/** Emphasis can contain links and code, but isn't parsed inside them. */
function renderWords(text: string): ReactNode {
  const parts: (string | { atom: InlineToken })[] = [];
  let end = 0;
  for (const { 0: piece, 1: code, 2: label, 3: target, 4: address, index } of text.matchAll(PIECE)) {
    parts.push(text.slice(end, index), { atom: tokenOf(code, label, target ?? address ?? '') });
    end = index + piece.length;
  }
  return renderInlineNodes(parseInlineMarkdown([...parts, text.slice(end)]), (words) => words, renderAtom);
}

function tokenOf(code: string | undefined, label: string | undefined, url: string): InlineToken {
  if (code !== undefined) return { type: 'inline-code', code };
  return label === undefined ? { type: 'inline-link', url } : { type: 'md-link', text: label, url };
}

function renderAtom(token: InlineToken, key: string): ReactNode {
  if (token.type === 'inline-code') return <InlineCode key={key} code={token.code} />;
  if (token.type === 'inline-link') return <PlainLink key={key} url={token.url} />;
  if (token.type !== 'md-link') return null;
  const href = sanitizeUrl(token.url);
  return href ? <MarkdownLink key={key} text={token.text} href={href} /> : token.text;
}
