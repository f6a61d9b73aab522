import { useState } from 'react';
import { pickApplyText } from '#src/i18n/language-texts.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { RulesDialog } from '#src/community/view/rules/rules-dialog.tsx';
import { usePublicApplyForm } from '#src/community/admin/apply/use-application.ts';

const RULES = messageDescriptor({ id: 'apply.landing.rules', defaultMessage: 'Rules' });

/** The rules for applicants. Renders nothing if this deployment's form has no rules. */
export function LandingRules() {
  const { formatMessage, locale } = useAppIntl();
  const { data: form } = usePublicApplyForm();
  const [isOpen, setOpen] = useState(false);
  const text = pickApplyText(form?.descriptor.rules, locale);
  if (!text) return null;
  return (
    <>
      <Button variant="ghost" size="small" onClick={() => setOpen(true)}>
        {formatMessage(RULES)}
      </Button>
      <RulesDialog open={isOpen} text={text} onOpenChange={setOpen} />
    </>
  );
}
