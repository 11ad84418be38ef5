import { useQueryClient } from '@tanstack/react-query';
import { type ComponentProps, useState } from 'react';
import { CommonDialog } from '../../ui/page';
import { endingText } from './endingTexts';

interface Deed extends Pick<ComponentProps<typeof CommonDialog>, 'title' | 'confirmLabel'> {
  /** What he has to know, where that is not just all that ends. Nothing is asked where it is empty. */
  text?: string;
}

/**
 * Asks before something ends stop losses or rules that the trader did not ask to end. The question is the page's own:
 * one of the browser would halt the page, and with it the stop losses.
 */
export const useEndingQuestion = () => {
  const cache = useQueryClient();
  const [asked, setAsked] = useState<(Deed & { text: string; answer: (mayEnd: boolean) => void }) | null>(
    null,
  );

  /** Answers at once where nothing would end. */
  const mayEnd = async (deed: Deed): Promise<boolean> => {
    const text = deed.text ?? endingText(cache);
    if (!text) return true;
    const isMeant = await new Promise<boolean>((answer) => setAsked({ ...deed, text, answer }));
    setAsked(null);
    return isMeant;
  };

  const question = asked && (
    <CommonDialog
      open
      maxWidth="xs"
      title={asked.title}
      content={asked.text}
      confirmLabel={asked.confirmLabel}
      confirmColor="error"
      onConfirm={() => asked.answer(true)}
      onClose={() => asked.answer(false)}
    />
  );
  return { mayEnd, question };
};
