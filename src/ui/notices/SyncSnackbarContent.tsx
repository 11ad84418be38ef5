import { styled } from '@mui/material/styles';
import { type CustomContentProps, closeSnackbar, MaterialDesignContent, type SnackbarKey } from 'notistack';
import { isValidElement, type ReactNode, type Ref, useEffect, useEffectEvent, useState } from 'react';
import { extractBrokerFromMessage, now } from '../../model';
import { saveErrorNotification } from '../../model/page';
import { ipcBridge } from '../../shell/bridge/page';
import { logInfo } from '../../shell/logging/page';
import { brand, gray, green, orange, red } from '../theme/colours';
import { NoticeText } from './NoticeText';
import { useTurn } from './noticeTurns';

interface NoticeOptions {
  /** Label of the account that the notice is about. */
  brokerId?: string;
  /** The notice came from another window or an earlier page, which has stored it. */
  fromIpc?: boolean;
}

declare module 'notistack' {
  interface OptionsObject extends NoticeOptions {}
}

interface NoticeProps extends CustomContentProps, NoticeOptions {
  options?: NoticeOptions;
  broker?: string;
  ref?: Ref<HTMLDivElement>;
}

const SHOWN_MS = 2000;
const REMEMBERED_MS = 10_000;

/** Ids of the notices that went to the other windows lately. */
const sentNoticeIds = new Set<SnackbarKey>();

const textOf = (message: ReactNode): string => {
  if (typeof message === 'string' || typeof message === 'number') return String(message);
  if (Array.isArray(message)) return message.map(textOf).join('');
  return isValidElement<{ children?: ReactNode }>(message) ? textOf(message.props.children) : '';
};

const accountOf = ({ brokerId, options, broker }: NoticeProps) => brokerId ?? options?.brokerId ?? broker;

/** Drops the client's id from "XTS1 : BUY Order Failed", "Limit reached for XTS1": many accounts may say the same. */
const withoutClient = (message: ReactNode): ReactNode =>
  typeof message === 'string' ? message.replace(/^[\w-]+ : |(?<=Limit reached) for [\w-]+$/, '') : message;

/** A text as separate words. An account may go by two letters, which also stand inside many words. */
const wordsOf = (text: string): string => ` ${text.toLowerCase()} `.replace(/[^\p{L}\p{N}]+/gu, ' ');

/** Puts the accounts' names in front, unless the text has them. In a family, many brokers give the same reason. */
const naming = (accounts: string, message: ReactNode): ReactNode => {
  const words = wordsOf(textOf(message));
  if (accounts.split(', ').every((account) => words.includes(wordsOf(account)))) return message;
  return (
    <>
      <b>{accounts}:</b> {message}
    </>
  );
};

/** Writes the notice into the notification log and shows it in the other windows, too. */
const passOn = (notice: NoticeProps) => {
  const { id, variant, fromIpc } = notice;
  const message = textOf(notice.message);
  if (fromIpc === true || !message) return;

  const brokerId = extractBrokerFromMessage(message, accountOf(notice));
  void saveErrorNotification({ message, variant, brokerId, timestamp: now() });
  logInfo('Notice', { message, variant, brokerId });

  if (sentNoticeIds.has(id)) return;
  sentNoticeIds.add(id);
  setTimeout(() => sentNoticeIds.delete(id), REMEMBERED_MS);
  ipcBridge()?.send('enqueue-snackbar', { message, options: { variant, key: id, brokerId } });
};

const NoticeBody = styled(MaterialDesignContent)(({ theme }) => ({
  '&.notistack-MuiContent': {
    ...theme.typography.body2,
    padding: '4px 12px',
    borderRadius: 8,
    color: '#fff',
    backgroundColor: gray[700],
    border: `1px solid ${gray[600]}`,
  },
  '&.notistack-MuiContent-success': { backgroundColor: green[500], borderColor: green[500] },
  '&.notistack-MuiContent-error': { backgroundColor: red[400], borderColor: red[400] },
  '&.notistack-MuiContent-warning': { backgroundColor: orange[700], borderColor: orange[700] },
  '&.notistack-MuiContent-info': { backgroundColor: brand[500], borderColor: brand[500] },
}));

/** The body of every notice. It is passed on at once, and shown in its turn. */
export const SyncSnackbarContent = ({ ref, ...notice }: NoticeProps) => {
  const { id, persist, variant } = notice;
  const onRaised = useEffectEvent(() => passOn(notice));
  useEffect(() => onRaised(), []);

  const account = accountOf(notice) ?? '';
  const message = account ? withoutClient(notice.message) : notice.message;
  const turn = { id, text: textOf(message), account, isError: variant === 'error' };
  const accounts = useTurn(turn, persist);
  const isShown = accounts !== undefined;
  const [isUnderPointer, setIsUnderPointer] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account's name takes its time to be read, too.
  useEffect(() => {
    if (!isShown || persist || isUnderPointer) return;
    const timer = setTimeout(() => closeSnackbar(id), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [id, isShown, persist, isUnderPointer, accounts]);

  return (
    <div
      ref={ref}
      data-waiting={isShown ? undefined : ''}
      onPointerMove={() => setIsUnderPointer(true)}
      onPointerLeave={() => setIsUnderPointer(false)}
    >
      {isShown && <NoticeBody {...notice} message={<NoticeText>{naming(accounts, message)}</NoticeText>} />}
    </div>
  );
};
