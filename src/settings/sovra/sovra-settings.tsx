import { useContext, useState } from 'react';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { closeFanfare, openFanfare, playFanfare } from '#src/personal/sovra/celebration/fanfare.ts';
import { SOVRA_DEFAULT_STYLE } from '#src/personal/sovra/looks.ts';
import { SOVRA_CANCELLED } from '#src/personal/sovra/publish-membership.ts';
import { useSovra } from '#src/personal/sovra/use-sovra.ts';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useIsMounted } from '#src/shell/ui/use-is-mounted.ts';
import { SovraActiveView } from './sovra-active-view.tsx';
import { SovraCheckout } from './sovra-checkout.tsx';
import { SovraDonateLine } from './sovra-donate-line.tsx';
import { SovraPitch } from './sovra-pitch.tsx';
import { useCelebration } from './use-celebration.tsx';
import { usePrice } from './use-price.ts';
import { useSelf } from './use-self.ts';

const MESSAGES = messageDescriptorMap({
  you: { id: 'sovraSettings.you', defaultMessage: 'You' },
  refund: { id: 'sovraSettings.cancelledDescription', defaultMessage: 'A refund of {amount} is on its way.' },
});

/** Shown at least this long, because an instant payment wouldn't look real. */
const SOVRA_CHECKOUT_MIN_MS = 1_600;

export function SovraSettings() {
  const { formatMessage } = useAppIntl();
  const { self, sovra } = useSelf(MESSAGES.you);
  const { publish, publishBadge } = useSovra();
  const { celebrate, confetti, hasBegun } = useCelebration();
  const [view, setView] = useState<'pitch' | 'checkout' | 'processing'>('pitch');
  const isShown = useIsMounted();
  const amount = usePrice();
  const isSearch = useContext(SettingsSearchContext);

  const showFailure = (error: unknown) => void toastFailure(formatMessage(COMMON_MESSAGES.error), error);
  const pay = async () => {
    setView('processing');
    const sound = openFanfare();
    try {
      await Promise.all([publish({ since: nowSeconds(), ...SOVRA_DEFAULT_STYLE }), sleep(SOVRA_CHECKOUT_MIN_MS)]);
    } catch (error) {
      closeFanfare(sound);
      if (isShown()) setView('checkout');
      showFailure(error);
      return;
    }
    if (sound) playFanfare(sound);
    if (!isShown()) return;
    celebrate();
    setView('pitch');
  };
  const cancel = async () => {
    try {
      await publish(undefined);
      toast({ title: formatMessage(SOVRA_CANCELLED), description: formatMessage(MESSAGES.refund, { amount }) });
    } catch (error) {
      showFailure(error);
    }
  };
  const drawView = () => {
    if (sovra && view !== 'processing') {
      return (
        <SovraActiveView
          self={self}
          sovra={sovra}
          celebrating={hasBegun}
          onSave={publish}
          onBadgeChange={publishBadge}
          onCancel={cancel}
          onError={showFailure}
        />
      );
    }
    if (view === 'pitch') return <SovraPitch self={self} onContinue={() => setView('checkout')} />;
    return (
      <SovraCheckout processing={view === 'processing'} onPay={() => void pay()} onBack={() => setView('pitch')} />
    );
  };
  return (
    <>
      {confetti}
      {drawView()}
      {!isSearch && <SovraDonateLine />}
    </>
  );
}
