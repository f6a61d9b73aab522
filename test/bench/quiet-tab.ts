// A tab without the test driver. For a page that it controls, the browser reports each message from a relay to it. On
// a first visit to a large community, that takes a sixth of the time until the first messages.
import type { Browser, CDPSession } from 'playwright-core';
import { sleep } from '#src/core/clock.ts';

/**
 * Drives a tab through the browser's own DevTools session: commands travel inside
 * `Target.sendMessageToTarget`, and the tab's answers and events come back inside
 * `Target.receivedMessageFromTarget`. The constructor unpacks them and passes them to a shared set
 * of listeners, in which `send` waits for its answer and `changeScript` for paused requests.
 * `changeScript` has to come before the page requests the script, and `close` comes last.
 */
const PATIENCE_MS = 120_000;

/**
 * An answer has the `id` of its command and either `result` or `error`. An event has `method` and
 * `params` but no `id`.
 */
interface TabMessage {
  readonly id?: number;
  readonly method?: string;
  readonly params?: unknown;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

export class QuietTab {
  readonly #browser: CDPSession;
  readonly #contextId: string;
  readonly #sessionId: string;
  readonly #onMessage = new Set<(message: TabMessage) => void>();
  #sent = 0;

  private constructor(browser: CDPSession, contextId: string, sessionId: string) {
    [this.#browser, this.#contextId, this.#sessionId] = [browser, contextId, sessionId];
    browser.on('Target.receivedMessageFromTarget', (received) => {
      if (received.sessionId !== sessionId) return;
      const message = JSON.parse(received.message) as TabMessage;
      // A listener may remove itself during this loop, as those of `send` do; a `Set` still visits
      // the others.
      for (const listener of this.#onMessage) listener(message);
    });
  }

  /** Opens a new device. */
  static async open(driver: Browser): Promise<QuietTab> {
    const browser = await driver.newBrowserCDPSession();
    const { browserContextId } = await browser.send('Target.createBrowserContext', {});
    const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', browserContextId });
    // Attached without `flatten`, so the protocol wraps the tab's messages in the event that the
    // constructor listens to.
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId });
    return new QuietTab(browser, browserContextId, sessionId);
  }

  readonly send: CDPSession['send'] = async (method, params) => {
    const id = ++this.#sent;
    // The listener is in place before the command leaves, so even an immediate answer finds it.
    const answer = new Promise<TabMessage>((resolve) => {
      const listener = (message: TabMessage) => {
        if (message.id !== id) return;
        this.#onMessage.delete(listener);
        resolve(message);
      };
      this.#onMessage.add(listener);
    });
    const message = JSON.stringify({ id, method, params });
    await this.#browser.send('Target.sendMessageToTarget', { sessionId: this.#sessionId, message });
    // Silence becomes an answer with an error, so a command without a reply throws after 120
    // seconds instead of hanging.
    const silence = sleep(PATIENCE_MS).then((): TabMessage => ({ error: { message: 'no answer' } }));
    const { error, result } = await Promise.race([answer, silence]);
    if (error) throw new Error(`${method}: ${error.message}`);
    return result as never;
  };

  /** Changes the text of the script at `pattern` before the page gets it. */
  async changeScript(pattern: string, change: (text: string) => string): Promise<void> {
    this.#onMessage.add(({ method, params }) => {
      if (method !== 'Fetch.requestPaused') return;
      const { request, requestId } = params as {
        readonly request: { readonly url: string };
        readonly requestId: string;
      };
      // This process fetches the script itself, outside the tab, so the request isn't paused
      // again. The protocol wants the body in base64, and browsers refuse module scripts without a
      // JavaScript content type.
      void fetch(request.url).then(async (response) => {
        const body = Buffer.from(change(await response.text())).toString('base64');
        const responseHeaders = [{ name: 'content-type', value: 'text/javascript' }];
        await this.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body });
      });
    });
    // Enabled after the listener is added, because a paused request waits until somebody answers
    // it.
    await this.send('Fetch.enable', { patterns: [{ urlPattern: pattern }] });
  }

  /** Calls a function in the page. It can't use anything from outside. */
  async run<Result>(action: () => Promise<Result>): Promise<Result> {
    const options = { expression: `(${action.toString()})()`, awaitPromise: true, returnByValue: true };
    const { exceptionDetails, result } = await this.send('Runtime.evaluate', options);
    // An exception in the page still counts as a successful command, so `send` doesn't throw for
    // it and it has to be checked here.
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Result;
  }

  async close(): Promise<void> {
    await this.#browser.send('Target.disposeBrowserContext', { browserContextId: this.#contextId });
    await this.#browser.detach();
  }
}
