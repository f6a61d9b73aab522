// React's package for pages also takes over pages that a server has drawn, and animates from one view to the next. This
// program does neither. What only those two need would be a tenth of the package, so the build leaves it out.
import { parseSync, type Plugin } from 'vite';

/** With the events that wait until their place has been taken over. New `link` and `meta` elements need one of them. */
const UNUSED =
  /ViewTransition|AfterMutationEffects|[Hh]ydrat(?!ableHoistableCache)|ContinuousQueued|ReplayQueue|BlockedOn$/;
const TAKE_OVER = /^exports\.hydrateRoot = function[^]*?^\};$/m;
/** Whether the page is being taken over. */
const STATE = '\n  isHydrating = !1,';

export function trimReact(): Plugin {
  return {
    name: 'trim-react',
    apply: 'build',
    transform: {
      filter: { id: /\/react-dom-client\.production\.js$/ },
      handler: (code) => ({ code: withoutUnused(code), map: null }),
    },
  };
}

function withoutUnused(code: string): string {
  const start = code.indexOf(STATE);
  // Another release may have other names, and half of it would be worse than all.
  if (start < 0 || !TAKE_OVER.test(code)) throw new Error('This release of React has to be trimmed in another way');
  const before = code.slice(0, start);
  const after = code
    .slice(start + STATE.length)
    .replace(TAKE_OVER, '')
    .replaceAll(/(?<![\w$.])isHydrating = ![01](?![\w$])/g, 'void 0')
    .replaceAll(/(?<![\w$.])isHydrating(?![\w$])/g, '!1');
  return withoutBodies(before + after);
}

/** Nothing is their answer wherever nothing is taken over or animated. */
function withoutBodies(code: string): string {
  let rest = code;
  for (const node of parseSync('react-dom.js', code).program.body.toReversed()) {
    if (node.type !== 'FunctionDeclaration' || !node.body || !UNUSED.test(node.id?.name ?? '')) continue;
    rest = `${rest.slice(0, node.body.start)}{return null}${rest.slice(node.body.end)}`;
  }
  return rest;
}
