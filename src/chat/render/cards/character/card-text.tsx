import { Fragment, type ReactNode } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { parseMarkdownBlocks } from '#src/chat/render/text/markdown/parse-markdown-blocks.ts';
import type { ListBlock, MarkdownBlock, TableBlock } from '#src/chat/render/text/markdown/types.ts';
import { CodeBlock } from '../../content/code/code-block.tsx';
import { renderInlineMarkdown } from '../../content/inline/render-inline-nodes.tsx';
import { cleanCardText, splitAtPlaceholders, splitCardText } from './clean-card-text.ts';

/** Cards can contain whole books, which are cut off here. */
const MAX_SHOWN_CHARS = 20_000;

interface CardTextProps {
  readonly text: string;
  /** The character's name. */
  readonly name: string;
}

/** Renders a text of a character card as its author formatted it. */
export const CardText = ({ text, name }: CardTextProps) => (
  <div dir="auto" className="grid gap-3 wrap-anywhere">
    {splitCardText(shorten(cleanCardText(text, name))).map((part, index) => (
      <div key={index} className={cn('grid gap-2', index > 0 && 'border-t border-line pt-3')}>
        {renderBlocks(parseMarkdownBlocks(part))}
      </div>
    ))}
  </div>
);

export const shorten = (text: string): string =>
  text.length > MAX_SHOWN_CHARS ? `${text.slice(0, MAX_SHOWN_CHARS)}…` : text;

const renderBlocks = (blocks: readonly MarkdownBlock[]): ReactNode =>
  blocks.map((block, index) => <Fragment key={index}>{renderBlock(block)}</Fragment>);

const renderText = (text: string): ReactNode => renderInlineMarkdown(text, highlightCardPlaceholders);

function renderBlock(block: MarkdownBlock): ReactNode {
  switch (block.type) {
    case 'code':
      return <CodeBlock code={block.code.replace(/\n$/, '')} lang={block.lang} />;
    case 'quote':
      return (
        <blockquote className="grid gap-2 border-s-3 border-input/50 ps-3 text-muted-foreground">
          {renderBlocks(block.blocks)}
        </blockquote>
      );
    case 'heading':
      return <p className="font-bold">{renderText(block.text)}</p>;
    case 'subtext':
      return <p className="text-xs text-muted-foreground">{renderText(block.text)}</p>;
    case 'list':
      return renderList(block, 0);
    case 'table':
      return renderTable(block);
    case 'rule':
      return <hr className="border-line" />;
    case 'math':
      return <p>{block.raw}</p>;
    case 'text': {
      const text = block.text.replaceAll(/^\n+|(?<!\n)\n+$/g, '');
      return text && <p className="whitespace-pre-wrap">{renderText(text)}</p>;
    }
  }
}

function renderList({ ordered, start, items, children }: ListBlock, depth: number): ReactNode {
  const List = ordered ? 'ol' : 'ul';
  return (
    <List
      start={ordered ? start : undefined}
      className={cn('ps-6', ordered ? 'list-decimal' : depth % 2 === 0 ? 'list-disc' : 'list-[circle]')}
    >
      {items.map((item, index) => {
        const nested = children?.[index];
        return (
          <li key={index}>
            {renderText(item)}
            {nested && renderList(nested, depth + 1)}
          </li>
        );
      })}
    </List>
  );
}

const ALIGN = { left: 'text-left', center: 'text-center', right: 'text-right' } as const;

function renderTable({ align, header, rows }: TableBlock): ReactNode {
  const renderRow = (cells: readonly string[], Cell: 'th' | 'td') =>
    cells.map((cell, column) => (
      <Cell key={column} className={cn('border border-line px-2 py-1 align-top', ALIGN[align[column] ?? 'left'])}>
        {renderText(cell)}
      </Cell>
    ));
  return (
    <div className="max-w-full overflow-x-auto">
      <table className="border-collapse">
        <thead>
          <tr>{renderRow(header, 'th')}</tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={index}>{renderRow(row, 'td')}</tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/** Highlights placeholders, which other apps fill in. */
export function highlightCardPlaceholders(text: string): ReactNode {
  const pieces = splitAtPlaceholders(text);
  if (pieces.length === 1) return text;
  return pieces.map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      <span key={index} className="rounded-xs bg-primary/15 px-1 font-mono text-sm text-primary">
        {piece.trim()}
      </span>
    ),
  );
}
