import { useQueryClient } from '@tanstack/react-query';
import { type ComponentProps, useState } from 'react';
import { CommonDialog } from '../../ui/page';
import { endingText } from './endingTexts';

interface Deed extends Pick<ComponentProps<typeof CommonDialog>, 'title' | 'confirmLabel'> {
  /** What the trader has to know. Without it the question names all that ends; if it is empty, nothing is asked. */
  text?: string;
}

/**
 * Asks before something ends stop losses or rules that the trader did not ask to end. The page draws the question
 * itself: a dialog of the browser would halt the page, and with it the stop losses.
 */
export const useEndingQuestion = () => {
  const cache = useQueryClient();
  const [asked, setAsked] = useState<(Deed & { text: string; answer: (mayEnd: boolean) => void }) | null>(
    null,
  );

  /** Asks the trader, and answers whether he agrees; at once where nothing would end. */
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
