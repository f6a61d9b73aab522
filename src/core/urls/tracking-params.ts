// Removes URL parameters that only reveal who shared a link. Links without any are returned unchanged.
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

  // Edits the text instead of the parsed URL, so that the remaining parameters keep their exact spelling.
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

/** Separates a link found in a text from the sentence's punctuation. Closing brackets that belong to the link stay. */
export function splitTrailingPunctuation(text: string): { url: string; trailing: string } {
  let end = text.length;
  while (end > 0 && '.,;:!?)]'.includes(text.charAt(end - 1))) end--;
  const head = text.slice(0, end);
  let unclosed = head.split('(').length - head.split(')').length;
  while (text[end] === ')' && unclosed > 0) {
    end++;
    unclosed--;
  }
  // If the link is this short, hardly more than its scheme would remain.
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

/** Whether the host is the domain or one of its subdomains. */
const hostMatchesDomain = (host: string, domain: string): boolean => host === domain || host.endsWith(`.${domain}`);

/** The text before the first `mark`, and the rest including the mark. */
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
