'use no memo';

// Renders emphasis as elements. The caller renders the text within.
import type { ReactNode } from 'react';
import { parseInlineMarkdown, type InlineNode } from '#src/chat/render/text/markdown/parse-inline-markdown.ts';
import type { InlineToken } from '#src/chat/render/text/types.ts';
import { Spoiler } from './spoiler.tsx';

type RenderText = (text: string) => ReactNode;
type RenderAtom = (atom: InlineToken, key: string) => ReactNode;

export const renderInlineNodes = (
  nodes: readonly InlineNode[],
  renderText: RenderText,
  renderAtom: RenderAtom = () => null,
): ReactNode[] =>
  nodes.map((node, index) => {
    const key = `md-${index}`;
    if (node.type === 'text') return renderText(node.value);
    if (node.type === 'atom') return renderAtom(node.atom, key);
    const children = renderInlineNodes(node.children, renderText, renderAtom);
    switch (node.type) {
      case 'strong':
        return <strong key={key}>{children}</strong>;
      case 'em':
        return <em key={key}>{children}</em>;
      case 'u':
        return (
          <u key={key} className="underline-offset-3">
            {children}
          </u>
        );
      case 's':
        return <s key={key}>{children}</s>;
      case 'spoiler':
        return <Spoiler key={key}>{children}</Spoiler>;
    }
  });

/** Renders a single line or paragraph, such as a community rule. */
export const renderInlineMarkdown = (text: string, renderText: RenderText = asIs): ReactNode =>
  MARKS.test(text) ? renderInlineNodes(parseInlineMarkdown([text]), renderText) : renderText(text);

const asIs: RenderText = (text) => text;

/** Most texts contain none of these characters and need no parsing. */
const MARKS = /[*_~|\\\uE000]/;
