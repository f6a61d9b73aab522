// Cleans links of the parameters that only tell who shared them. What needs no cleaning comes back as it was written.
import { parseUrl } from './parse-url.ts';
import {
  GLOBAL_TRACKING_PARAMS,
  GLOBAL_TRACKING_PREFIXES,
  TRACKING_PARAM_RULES,
  type TrackingRule,
} from './tracking-rules.ts';

const TEXT_URL_PATTERN = /https?:\/\/[^\s<]+/gi;

/** Cleans every web link in a text. */
export function stripTrackingParams(text: string): string {
  if (!text.includes('http')) return text;
  return text.replace(TEXT_URL_PATTERN, (match) => {
    const { url, trailing } = splitTrailingPunctuation(match);
    return stripUrlTrackingParams(url) + trailing;
  });
}

export function stripUrlTrackingParams(text: string): string {
  if (!/\?|\/dp\/|\/gp\//.test(text)) return text;
  const url = parseUrl(text);
  if (!url || (url.protocol !== 'https:' && url.protocol !== 'http:')) return text;
  const rule = trackingRuleForHost(url.hostname);

  // The text is cut, not the parsed address: the parameters that stay keep their exact spelling.
  const [beforeFragment, fragment] = splitBefore(text, '#');
  const [address, query] = splitBefore(beforeFragment, '?');

  const canonical = rule?.canonical?.(url);
  const shortened = canonical !== undefined && canonical.pathname !== url.pathname;
  const base = shortened ? `${url.protocol}//${url.host}${canonical.pathname}` : address;
  const pieces = query.slice(1).split('&').filter(Boolean);
  const kept =
    shortened && canonical.dropQuery ? [] : pieces.filter((piece) => !isTrackingParam(parameterName(piece), rule));
  if (!shortened && kept.length === pieces.length) return text;
  return base + (kept.length ? `?${kept.join('&')}` : '') + fragment;
}

/** Takes the punctuation of the sentence off a link that was found in a text; closing brackets of its own stay. */
export function splitTrailingPunctuation(text: string): { url: string; trailing: string } {
  let end = text.length;
  while (end > 0 && '.,;:!?)]'.includes(text.charAt(end - 1))) end--;
  const head = text.slice(0, end);
  let unclosed = head.split('(').length - head.split(')').length;
  while (text[end] === ')' && unclosed > 0) {
    end++;
    unclosed--;
  }
  // What is left of a link this short would be little more than its scheme.
  if (end <= 10) end = text.length;
  return { url: text.slice(0, end), trailing: text.slice(end) };
}

function isTrackingParam(name: string, rule?: TrackingRule): boolean {
  const lower = name.toLowerCase();
  const startsLower = (prefix: string) => lower.startsWith(prefix);
  return (
    GLOBAL_TRACKING_PARAMS.has(lower) ||
    GLOBAL_TRACKING_PREFIXES.some(startsLower) ||
    rule?.params.includes(lower) === true ||
    rule?.prefixes?.some(startsLower) === true
  );
}

function trackingRuleForHost(host: string): TrackingRule | undefined {
  const lower = host.toLowerCase();
  return TRACKING_PARAM_RULES.find(
    (rule) => rule.matchHost?.(lower) || rule.hosts.some((domain) => hostMatchesDomain(lower, domain)),
  );
}

/** The domain itself or a name under it. */
const hostMatchesDomain = (host: string, domain: string): boolean => host === domain || host.endsWith(`.${domain}`);

/** The text up to the first `mark`, and the rest with the mark. */
function splitBefore(text: string, mark: string): [string, string] {
  const at = text.indexOf(mark);
  return at < 0 ? [text, ''] : [text.slice(0, at), text.slice(at)];
}

function parameterName(piece: string): string {
  const [name = ''] = piece.split('=', 1);
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
