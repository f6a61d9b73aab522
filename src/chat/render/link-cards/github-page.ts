import { either, flag, number, object, oneOf, optional, text, type Shape, type ShapeValue } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { FIELDS, isoToUnixSeconds, statFields } from './embed-fields.ts';
import { fetchJson } from './fetch-json.ts';
import type { FindEmbed } from './rich-embed.ts';
import { SERVICES } from './services.ts';

const MESSAGES = messageDescriptorMap({
  pullRequest: { id: 'richEmbed.pullRequestTitle', defaultMessage: 'Pull request #{number}: {title}' },
  issue: { id: 'richEmbed.issueTitle', defaultMessage: 'Issue #{number}: {title}' },
  merged: { id: 'richEmbed.state.merged', defaultMessage: 'Merged' },
  draft: { id: 'richEmbed.state.draft', defaultMessage: 'Draft' },
  open: { id: 'richEmbed.state.open', defaultMessage: 'Open' },
  closed: { id: 'richEmbed.state.closed', defaultMessage: 'Closed' },
});

/** Paths that GitHub uses for its own pages, where others have a user name. */
const RESERVED_PATHS = new Set(
  'about apps collections customer-stories enterprise explore features issues login marketplace new notifications orgs organizations pricing pulls search security settings signup site sponsors topics trending'.split(
    ' ',
  ),
);
const MAX_BODY_CHARS = 600;

const orNull = <Value>(shape: Shape<Value>) => optional(either(shape, oneOf(null)));
const user = object({ login: text, avatar_url: optional(text) });
const repository = object({
  full_name: text,
  description: orNull(text),
  owner: user,
  stargazers_count: optional(number),
  forks_count: optional(number),
  language: orNull(text),
});
const issue = object({
  number,
  title: text,
  state: text,
  draft: optional(flag),
  body: orNull(text),
  comments: optional(number),
  created_at: optional(text),
  user: orNull(user),
  pull_request: optional(object({ merged_at: orNull(text) })),
});

export function parseGitHubUrl({ hostname, pathname }: URL) {
  if (hostname.replace(/^www\./, '') !== SERVICES.github.site) return undefined;
  const [owner = '', name = '', section = '', number = ''] = pathname.split('/').filter(Boolean);
  const repo = name.replace(/\.git$/, '');
  if (RESERVED_PATHS.has(owner.toLowerCase()) || ![owner, repo].every((part) => /^[\w.-]+$/.test(part))) {
    return undefined;
  }
  const isIssue = /^(?:issues|pull)$/.test(section) && /^\d+$/.test(number);
  return { path: `${owner}/${repo}`, ...(isIssue && { number }) };
}

export const findGitHubPage: FindEmbed = (url) => {
  const link = parseGitHubUrl(url);
  if (!link) return undefined;
  const { number: id, path } = link;
  return (signal) => (id ? fetchIssue(path, id, signal) : fetchRepository(path, signal));
};

const personOf = ({ login, avatar_url: icon }: ShapeValue<typeof user>) => ({ name: login, icon });

async function fetchRepository(path: string, signal: AbortSignal) {
  const answer = await fetchJson(`${SERVICES.github.api}/repos/${path}`, repository, signal);
  if (!answer) return null;
  const { stargazers_count: stars, forks_count: forks, language } = answer;
  return {
    provider: 'GitHub',
    author: personOf(answer.owner),
    title: answer.full_name,
    description: answer.description?.trim() || undefined,
    fields: [
      ...statFields({ stars, forks }),
      ...(language ? [{ name: translate(FIELDS.language), value: language }] : []),
    ],
    images: [],
  };
}

async function fetchIssue(path: string, id: string, signal: AbortSignal) {
  const answer = await fetchJson(`${SERVICES.github.api}/repos/${path}/issues/${id}`, issue, signal);
  if (!answer) return null;
  const { number: shownNumber, title, pull_request: pullRequest, body } = answer;
  return {
    provider: `GitHub · ${path}`,
    author: answer.user ? personOf(answer.user) : undefined,
    title: translate(pullRequest ? MESSAGES.pullRequest : MESSAGES.issue, { number: String(shownNumber), title }),
    description:
      withoutHtmlComments(body ?? '')
        .trim()
        .slice(0, MAX_BODY_CHARS) || undefined,
    fields: [
      { name: translate(FIELDS.state), value: translate(MESSAGES[stateOf(answer)]) },
      ...statFields({ comments: answer.comments }),
    ],
    images: [],
    footer: { text: 'GitHub', timestamp: isoToUnixSeconds(answer.created_at) },
  };
}

function stateOf({ state, draft, pull_request: pullRequest }: ShapeValue<typeof issue>) {
  if (pullRequest?.merged_at) return 'merged';
  if (state !== 'open') return 'closed';
  return draft ? 'draft' : 'open';
}

const withoutHtmlComments = (body: string): string =>
  body
    .split('<!--')
    .map((part, index) => {
      const end = index === 0 ? 0 : part.indexOf('-->') + 3;
      return end === 2 ? `<!--${part}` : part.slice(end);
    })
    .join('');
