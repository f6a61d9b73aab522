// React warns about act() unless the test environment says that it knows it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/** What the program has started goes on until the page is gone, and starts anew what the end of the page stops. */
const MAX_END_MS = 1_000;
const { happyDOM: page } = globalThis as unknown as { readonly happyDOM: { abort: () => Promise<void> } };
const endPage = page.abort.bind(page);
const { setTimeout: wait } = globalThis;
page.abort = () => Promise.race([endPage(), new Promise<void>((resolve) => wait(resolve, MAX_END_MS))]);
