// Some libraries need minutes for a short, malicious text. They run in a worker that is then terminated.
import type { Release } from '#src/core/contracts/release.ts';

/** The messages of such a worker: "ready" when it has loaded, then one answer to each question. */
export type WorkerReport<Answer> = 'ready' | { readonly answer: Answer };

export type AskWorker<Question, Answer> = (question: Question) => Promise<Answer | undefined>;

/** How long the worker's code may take to load. */
const LOAD_LIMIT_MS = 30_000;
const IDLE_END_MS = 15_000;

export interface TimedWorkerOptions {
  /** Ends the worker after a while without questions, which releases the memory that large questions have taken. */
  readonly endsIdle?: boolean;
}

/**
 * Questions are answered one after another. The worker starts with the first one. If a question takes longer than the
 * limit, its answer is `tooSlow`. If the worker can't start, the answer is undefined.
 */
export function createTimedWorker<Question, Answer>(
  start: () => Worker,
  limitMs: number,
  tooSlow: Answer,
  { endsIdle = false }: TimedWorkerOptions = {},
): AskWorker<Question, Answer> {
  let worker: Worker | undefined;
  let ending: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    worker?.terminate();
    worker = undefined;
  };
  let lastAnswer: Promise<unknown> = Promise.resolve();

  const askNext = async (question: Question): Promise<Answer | undefined> => {
    clearTimeout(ending);
    try {
      worker ??= await load(start);
    } catch {
      return undefined; // Perhaps offline. The next question tries again.
    }
    try {
      worker.postMessage(question);
      const report = await nextReport<Answer>(worker, limitMs);
      return report === 'ready' ? tooSlow : report.answer;
    } catch {
      end();
      return tooSlow;
    } finally {
      if (endsIdle) ending = setTimeout(end, IDLE_END_MS);
    }
  };
  return (question) => {
    const answer = lastAnswer.then(() => askNext(question));
    lastAnswer = answer;
    return answer;
  };
}

async function load(start: () => Worker): Promise<Worker> {
  const worker = start();
  try {
    await nextReport(worker, LOAD_LIMIT_MS);
    return worker;
  } catch (error) {
    worker.terminate();
    throw error;
  }
}

function nextReport<Answer>(worker: Worker, limitMs: number): Promise<WorkerReport<Answer>> {
  return new Promise((resolve, reject) => {
    const end: Release = () => {
      clearTimeout(timer);
      worker.onmessage = null;
      worker.onerror = null;
    };
    const fail = (reason: string) => {
      end();
      reject(new Error(reason));
    };
    const timer = setTimeout(() => fail('the worker takes too long'), limitMs);
    worker.onerror = () => fail('the worker has failed');
    worker.onmessage = ({ data }: MessageEvent<WorkerReport<Answer>>) => {
      end();
      resolve(data);
    };
  });
}
