import { expect, test } from 'vitest';
import { parseInlineMarkdown, type InlineNode, type InlinePart } from './parse-inline-markdown.ts';

/** Formats nodes as `<strong>…</>` and the like, and inline code in braces. */
const show = (nodes: readonly InlineNode[]): string =>
  nodes
    .map((node) => {
      if (node.type === 'text') return node.value;
      if (node.type === 'atom') return node.atom.type === 'inline-code' ? `{${node.atom.code}}` : '';
      return `<${node.type}>${show(node.children)}</>`;
    })
    .join('');

const atom = (code: string): InlinePart => ({ atom: { type: 'inline-code', code } });

test.each<[string, string]>([
  ['**a** __b__ ~~c~~ ||d|| *e* _f_', '<strong>a</> <u>b</> <s>c</> <spoiler>d</> <em>e</> <em>f</>'],
  ['***a***', '<strong><em>a</></>'],
  ['**a *b\n__c__* d**', '<strong>a *b\n<u>c</>* d</>'],
  ['a__b__c snake_case_name 2*3*4', 'a<u>b</>c snake_case_name 2*3*4'],
  ['__a__*b*', '<u>a</><em>b</>'],
  ['** ** and * a * and **a', '** ** and * a * and **a'],
  [String.raw`\*a\* \\ \a`, String.raw`*a* \ \a`],
  [String.raw`¯\_(ツ)_/¯ ¯\\_(ツ)_/¯`, String.raw`¯\_(ツ)_/¯ ¯\_(ツ)_/¯`],
  ['*a \uE000 b*', '<em>a \uE000 b</>'],
])('parseInlineMarkdown(%j)', (text, shown) => expect(show(parseInlineMarkdown([text]))).toBe(shown));

test('emphasis can contain inline code, but cannot begin or end inside it', () => {
  const parts = ['**a ', atom('*'), String.raw` \*b** *c`, atom('d*')];
  expect(show(parseInlineMarkdown(parts))).toBe('<strong>a {*} *b</> *c{d*}');
});

test('unclosed emphasis marks nest at most eight levels', () => {
  const shown = show(parseInlineMarkdown(['*'.repeat(40_000)]));
  expect(shown.match(/<strong>/g)).toHaveLength(8);
});
