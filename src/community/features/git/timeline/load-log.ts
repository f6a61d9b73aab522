import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';

const MESSAGES = messageDescriptorMap({
  notHttps: { id: 'gitTimeline.log.notHttps', defaultMessage: 'Log URL is not https.' },
  truncated: { id: 'gitTimeline.log.truncated', defaultMessage: '…truncated' },
  failedReason: { id: 'gitTimeline.log.loadFailedReason', defaultMessage: "Couldn't load the log ({reason})." },
  failed: { id: 'gitTimeline.log.loadFailed', defaultMessage: "Couldn't load the log." },
});

/** The longest log that is shown, in UTF-16 code units. */
const CI_LOG_MAX_CHARS = 524_288;

/** Loads a job's log. Stops at the longest text that is shown, as a server could send without end. */
export async function loadCiLog(url: string, signal?: AbortSignal): Promise<string> {
  if (!/^https:\/\//i.test(url)) throw new Error(translate(MESSAGES.notHttps));
  try {
    if (isPrivateHost(url)) throw new Error();
    const response = await fetch(url, {
      credentials: 'omit',
      referrerPolicy: 'no-referrer',
      ...(signal && { signal }),
    });
    if (!response.ok) throw new Error(String(response.status));
    return await readText(response);
  } catch (error) {
    const reason = error instanceof Error ? error.message : '';
    throw new Error(reason ? translate(MESSAGES.failedReason, { reason }) : translate(MESSAGES.failed), {
      cause: error,
    });
  }
}

async function readText({ body }: Response): Promise<string> {
  const reader = body?.pipeThrough(new TextDecoderStream() as TransformStream<Uint8Array, string>).getReader();
  let text = '';
  while (reader) {
    const { done, value } = await reader.read();
    if (done) break;
    text += value;
    if (text.length <= CI_LOG_MAX_CHARS) continue;
    void reader.cancel().catch(() => {});
    return `${text.slice(0, CI_LOG_MAX_CHARS)}\n${translate(MESSAGES.truncated)}`;
  }
  return text;
}
