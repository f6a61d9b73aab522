// Syntax highlighting. Some texts take quadratic time, so code from other users must be highlighted by the worker
// beside this file.
import dart from 'highlight.js/lib/languages/dart';
import dockerfile from 'highlight.js/lib/languages/dockerfile';
import elixir from 'highlight.js/lib/languages/elixir';
import erlang from 'highlight.js/lib/languages/erlang';
import haskell from 'highlight.js/lib/languages/haskell';
import julia from 'highlight.js/lib/languages/julia';
import nix from 'highlight.js/lib/languages/nix';
import ocaml from 'highlight.js/lib/languages/ocaml';
import powershell from 'highlight.js/lib/languages/powershell';
import protobuf from 'highlight.js/lib/languages/protobuf';
import scala from 'highlight.js/lib/languages/scala';
import { common, createLowlight } from 'lowlight';
import type { HighlightNode } from './types.ts';

export const MAX_HIGHLIGHT_CHARS = 20_000;

const ALIASES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    javascript: 'cjs mjs node',
    typescript: 'cts mts',
    dockerfile: 'docker',
    ini: 'dotenv env',
    erlang: 'erl',
    elixir: 'ex exs',
    haskell: 'hs',
    xml: 'htm svelte svg vue',
    julia: 'jl',
    json: 'json5',
    ocaml: 'ml',
    protobuf: 'proto',
    powershell: 'pwsh',
  }).flatMap(([language, names]) => names.split(' ').map((name) => [name, language] as const)),
);

const highlighter = createLowlight({
  ...common,
  dart,
  dockerfile,
  elixir,
  erlang,
  haskell,
  julia,
  nix,
  ocaml,
  powershell,
  protobuf,
  scala,
});

/** The language that the first line of a code block names. Undefined if it isn't supported. */
export function resolveLanguage(name: string | undefined): string | undefined {
  const text = name?.trim().toLowerCase() ?? '';
  const language = ALIASES.get(text) ?? text;
  return language && highlighter.registered(language) ? language : undefined;
}

/** Null if the code is too long, or its language isn't supported. */
export function highlightCode(language: string, code: string): readonly HighlightNode[] | null {
  const known = resolveLanguage(language);
  if (!known || code.length > MAX_HIGHLIGHT_CHARS) return null;
  try {
    return highlighter.highlight(known, code).children as HighlightNode[];
  } catch {
    return null; // The code is shown without colours.
  }
}
