import { ArrowLeft } from 'lucide-react';
import { useState } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import type { MemberAreas } from '../facets/use-member-areas.ts';
import { FacetPicker } from '../pickers/facet-picker.tsx';
import { keyOfSection, useSectionName } from '../pickers/facet-sections.ts';
import { chosenDirections, questionSteps } from './asked-newcomers.ts';

interface NewcomerDialogProps {
  readonly areas: Pick<MemberAreas, 'catalog' | 'mine' | 'save'>;
  readonly onClose: () => void;
}

/** Asks one step after another and saves at the end. */
export function NewcomerDialog({ areas: { catalog, mine, save }, onClose }: NewcomerDialogProps) {
  const { formatMessage } = useAppIntl();
  const nameOf = useSectionName();
  const [was] = useState(mine);
  const [own, setOwn] = useState(mine);
  const [reached, setReached] = useState(0);
  const [isSaving, setSaving] = useState(false);
  const steps = questionSteps(catalog, own);
  const index = Math.min(reached, steps.length - 1);
  const step = steps[index] ?? [];
  const isLast = index === steps.length - 1;
  const finish = async () => {
    setSaving(true);
    try {
      await save({ was, own });
      onClose();
    } catch {
      toast({ title: formatMessage(AREAS_MESSAGES.saveFailed), variant: 'destructive' });
    } finally {
      setSaving(false);
    }
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isSaving && onClose()}>
      <DialogContent aria-describedby={undefined} className="flex flex-col gap-4 sm:max-w-2xl">
        <div className="flex items-baseline gap-3 pe-8">
          <DialogTitle className="min-w-0 wrap-anywhere">{step[0] && nameOf(step[0])}</DialogTitle>
          <span className="text-sm whitespace-nowrap text-muted-foreground tabular-nums">
            {formatMessage(AREAS_MESSAGES.step, { step: index + 1, total: steps.length })}
          </span>
        </div>
        {/* The key resets the scroll position for each step. */}
        <div key={index} className="-mx-1 grid min-h-0 flex-1 content-start gap-5 overflow-y-auto px-1 pb-1">
          {step.map((section, at) => (
            <section key={keyOfSection(section)} aria-label={nameOf(section)} className="grid min-w-0 gap-2.5">
              {at > 0 && <h3 className="caps">{nameOf(section)}</h3>}
              <FacetPicker
                catalog={catalog}
                section={section}
                only={chosenDirections(catalog, own)}
                facets={own}
                onChange={setOwn}
              />
            </section>
          ))}
        </div>
        <div className="flex items-center gap-2">
          <Button variant="ghost" disabled={isSaving} onClick={onClose}>
            {formatMessage(AREAS_MESSAGES.skip)}
          </Button>
          <span className="flex-1" />
          {index > 0 && (
            <IconButton
              label={formatMessage(AREAS_MESSAGES.back)}
              disabled={isSaving}
              onClick={() => setReached(index - 1)}
            >
              <ArrowLeft />
            </IconButton>
          )}
          <Button variant="primary" busy={isSaving} onClick={() => (isLast ? void finish() : setReached(index + 1))}>
            {formatMessage(isLast ? AREAS_MESSAGES.done : AREAS_MESSAGES.next)}
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  );
}
