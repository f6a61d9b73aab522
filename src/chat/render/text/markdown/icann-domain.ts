// Whether a host ends in a public suffix, which distinguishes web addresses from file names. A short list decides
// nearly all cases. The full list, together with a table of letters that look like Latin ones, loads only when a host
// needs it; until then, uncertain answers are counted.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

/** All country codes, so that two-letter suffixes can be decided with certainty. */
const COUNTRIES = `ac ad ae af ag ai al am ao aq ar as at au aw ax az ba bb bd be bf bg bh bi bj bm bn bo br bs bt bv bw
  by bz ca cc cd cf cg ch ci ck cl cm cn co cr cu cv cw cx cy cz de dj dk dm do dz ec ee eg er es et eu fi fj fk fm fo
  fr ga gb gd ge gf gg gh gi gl gm gn gp gq gr gs gt gu gw gy hk hm hn hr ht hu id ie il im in io iq ir is it je jm jo
  jp ke kg kh ki km kn kp kr kw ky kz la lb lc li lk lr ls lt lu lv ly ma mc md me mg mh mk ml mm mn mo mp mq mr ms mt
  mu mv mw mx my mz na nc ne nf ng ni nl no np nr nu nz om pa pe pf pg ph pk pl pm pn pr ps pt pw py qa re ro rs ru rw
  sa sb sc sd se sg sh si sj sk sl sm sn so sr ss st su sv sx sy sz tc td tf tg th tj tk tl tm tn to tr tt tv tw tz ua
  ug uk us uy uz va vc ve vg vi vn vu wf ws ye yt zm zw`;
const COMMON = `app art biz blog cafe cloud club com design dev edu games gov info int live media mil name net network
  news online org page pro shop site social space store team tech video wiki world xyz`;
const SHORT_LIST: ReadonlySet<string> = new Set(`${COUNTRIES} ${COMMON}`.split(/\s+/));

const changes = new Listeners();
let fullList: ReadonlySet<string> | undefined;
let readLookalikes: ((text: string) => string) | undefined;
let loading: Promise<void> | undefined;
let unsureAnswers = 0;
let onUnsure: (() => void) | undefined;

/** `whileUnsure` is returned for hosts that need the full list while that hasn't loaded. */
export function isIcannDomain(host: string, whileUnsure = false): boolean {
  const suffix = host.slice(host.lastIndexOf('.') + 1);
  if (SHORT_LIST.has(suffix)) return true;
  if (/^(?:[a-z]{2}|\d*)$/.test(suffix)) return false;
  if (fullList) return fullList.has(suffix);
  unsureAnswers++;
  onUnsure?.();
  return whileUnsure;
}

/** Replaces letters of other scripts that look like Latin ones. The table loads together with the full list. */
export function readAsLatin(text: string): string {
  if (!/[^\0-\x7f]/.test(text)) return text;
  if (readLookalikes) return readLookalikes(text);
  unsureAnswers++;
  onUnsure?.();
  return text;
}

/** Increases with each answer that the full list might correct. */
export const countUnsureAnswers = (): number => unsureAnswers;

export const arePublicSuffixesLoaded = (): boolean => fullList !== undefined;

/** Loads the full list once. After a failure the short list stays in use, and loading can be tried again. */
export function loadPublicSuffixes(): Promise<void> {
  loading ??= Promise.all([import('./top-level-domains.ts'), import('#src/core/lookalike-letters.ts')]).then(
    ([{ TOP_LEVEL_DOMAINS }, letters]) => {
      readLookalikes = letters.readAsLatin;
      fullList = new Set(TOP_LEVEL_DOMAINS.split(' '));
      changes.notify();
    },
    () => {
      loading = undefined;
    },
  );
  return loading;
}

/** Loads the full list as soon as an answer depends on it, or immediately if one already did. */
export function watchUnsureHosts(): Release {
  const load = () => void loadPublicSuffixes();
  onUnsure = load;
  if (unsureAnswers > 0) load();
  return () => {
    if (onUnsure === load) onUnsure = undefined;
  };
}

/** Notifies when the full list has loaded. */
export const subscribePublicSuffixes = (listener: () => void): Release => changes.subscribe(listener);
