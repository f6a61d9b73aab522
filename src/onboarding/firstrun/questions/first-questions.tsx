// Asks logged-in users what the app may do on this device. Each question appears only once, one after another.
import { Suspense, useEffect, useState } from 'react';
import { isAndroid } from '#src/core/config/platform.ts';
import { readLocal } from '#src/core/local-storage.ts';
import { BATTERY_PROMPT_SHOWN_KEY, NATIVE_PROMPT_SHOWN_KEY } from '#src/core/names/storage-keys.ts';
import { isBatteryExempt } from '#src/core/native/notification-service.ts';
import { useIsPageCovered } from '#src/core/sync/page-cover.ts';
import { useIsSigningUp } from '#src/shell/routes/signup-in-progress.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { atCalmMoment } from '#src/shell/ui/overlays/calm-moment.ts';
import { readNativeNotificationIntent } from '#src/notify/android/native-enablement.ts';
import { notificationService } from '#src/notify/android/service-plugin.ts';
import { isNotificationPromptOpen, onNotificationPromptRequest } from '#src/notify/push/notification-prompt.ts';
import type { Question } from './types.ts';

const QuestionScreen = lazyPart('elsewhere', async () => (await import('./question-screen.tsx')).QuestionScreen);

export function FirstQuestions() {
  const { user } = useCurrentUser();
  const isSigningUp = useIsSigningUp(user?.pubkey);
  const [questions, setQuestions] = useState<readonly Question[]>([]);
  const [answered, setAnswered] = useState(0);
  const isPageCovered = useIsPageCovered();
  const isFree = user !== undefined && !isSigningUp && !isPageCovered;

  useEffect(() => {
    let release = () => {};
    const stopWaiting = onNotificationPromptRequest(() => {
      release = atCalmMoment(() => {
        if (isNotificationPromptOpen()) setQuestions(withQuestion('webpush'));
      });
    });
    return () => {
      stopWaiting();
      release();
    };
  }, []);
  useEffect(() => {
    if (!isFree || !isAndroid()) return undefined;
    let isWanted = true;
    void findAndroidQuestion().then((question) => {
      if (question && isWanted) setQuestions(withQuestion(question));
    });
    return () => {
      isWanted = false;
    };
  }, [isFree]);

  const [question] = questions;
  if (!question || !isFree) return null;
  const finish = async (isGranted = false) => {
    const next = question === 'notifications' && isGranted && (await isBatteryQuestionDue());
    setQuestions((current) => (next ? withQuestion('battery')(current) : current).slice(1));
    setAnswered(answered + 1);
  };
  return (
    <OptionalPart>
      <Suspense>
        <QuestionScreen
          key={question}
          question={question}
          index={answered}
          total={answered + questions.length}
          onDone={(isGranted) => void finish(isGranted)}
        />
      </Suspense>
    </OptionalPart>
  );
}

const withQuestion =
  (question: Question) =>
  (questions: readonly Question[]): readonly Question[] =>
    questions.includes(question) ? questions : [...questions, question];

async function findAndroidQuestion(): Promise<Question | undefined> {
  try {
    const { granted } = await notificationService.checkPermission();
    if (granted) return (await isBatteryQuestionDue()) ? 'battery' : undefined;
  } catch {
    return undefined; // Without the service there is nothing to allow.
  }
  return readNativeNotificationIntent() && readLocal(NATIVE_PROMPT_SHOWN_KEY) === null ? 'notifications' : undefined;
}

/** Android stops apps in the background unless the user has exempted them. */
const isBatteryQuestionDue = async (): Promise<boolean> =>
  isAndroid() && readLocal(BATTERY_PROMPT_SHOWN_KEY) === null && !(await isBatteryExempt());
