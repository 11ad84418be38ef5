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
  /** The notice came from another window, which has stored it. */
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

/** Writes the notice into the notification log and shows it in the other windows, too. */
const passOn = ({ id, variant, fromIpc, ...notice }: NoticeProps) => {
  const message = textOf(notice.message);
  if (fromIpc === true || !message) return;

  const label = notice.brokerId ?? notice.options?.brokerId ?? notice.broker;
  const brokerId = extractBrokerFromMessage(message, label);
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
  const { id, persist } = notice;
  const onRaised = useEffectEvent(() => passOn(notice));
  useEffect(() => onRaised(), []);

  const isShown = useTurn(persist);
  const [isUnderPointer, setIsUnderPointer] = useState(false);
  useEffect(() => {
    if (!isShown || persist || isUnderPointer) return;
    const timer = setTimeout(() => closeSnackbar(id), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [id, isShown, persist, isUnderPointer]);

  return (
    <div
      ref={ref}
      data-waiting={isShown ? undefined : ''}
      onPointerMove={() => setIsUnderPointer(true)}
      onPointerLeave={() => setIsUnderPointer(false)}
    >
      {isShown && <NoticeBody {...notice} message={<NoticeText>{notice.message}</NoticeText>} />}
    </div>
  );
};
