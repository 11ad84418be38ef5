import Box from '@mui/material/Box';
import FormControlLabel from '@mui/material/FormControlLabel';
import { keyframes } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useBrokerCredential } from '../../../execution/page';
import { setting } from '../../../model';
import { getStoredValue, removeLocalStorageData, setLocalStorageData } from '../../../model/page';
import {
  clearRulesOfTradingMode,
  isAnythingOpen,
  nameArmed,
  saveWithoutMtmLimits,
  useEndingQuestion,
} from '../../../rules/page';
import { useUpsertSettings, useUserSettings } from '../../../shell/account/page';
import { logInfo } from '../../../shell/logging/page';
import { green, HedgeSwitch, settingTabs, tellAfterReload, useUtilityStoreContext } from '../../../ui/page';
import { storedEndedLive } from '../../storedKeys';

const blink = keyframes({ '50%': { opacity: 0.4 } });

const BlinkingDot = () => (
  <Box
    component="span"
    sx={(theme) => ({
      display: 'inline-block',
      width: 8,
      height: 8,
      mr: 0.75,
      borderRadius: '50%',
      backgroundColor: green.E1(theme.palette.mode),
      animation: `${blink} 1s infinite`,
    })}
  />
);

/** The limits of family accounts only wait meanwhile. */
const ENDED = ['stopLosses', 'targets', 'mtmLimits', 'atmLimits', 'rules'] as const;

/** The live positions have stayed open meanwhile. */
const tellEndedLive = (): void => {
  const ended = getStoredValue(storedEndedLive);
  removeLocalStorageData(storedEndedLive);
  const notice = `The switch to paper trading has ended ${ended} of your live positions. Please check what is still open`;
  if (ended) tellAfterReload(notice, { variant: 'warning', persist: true });
};

/** Switches between paper trading and live trading. Both begin with a fresh page and without rules. */
export const PaperModeSwitch = () => {
  const cache = useQueryClient();
  const { data: settings } = useUserSettings();
  const { data: accounts } = useBrokerCredential();
  const { mutateAsync: saveSettings, isPending } = useUpsertSettings();
  const { setOpenSetting, setSettingTab } = useUtilityStoreContext();
  const isPaperMode = setting(settings, 'isPaperMode');
  const { mayEnd, question } = useEndingQuestion();

  const change = async (toPaper: boolean) => {
    if (!settings) return;
    if (isPaperMode && !accounts?.data.length) {
      setSettingTab(settingTabs.broker);
      setOpenSetting(true);
      enqueueSnackbar('Please add broker credentials or broker credentials are invalid', {
        variant: 'warning',
      });
      return;
    }
    const title = toPaper ? 'Switch to paper trading?' : 'Switch to live trading?';
    if (!(await mayEnd({ title, confirmLabel: 'Switch' }))) return;
    logInfo('User Action Switch Paper Mode', { isPaperMode: toPaper });
    const ended = isAnythingOpen(cache) ? nameArmed(cache, ENDED) : '';
    // A level that was set on the MTM of the one would close the positions of the other.
    await saveWithoutMtmLimits(cache, { ...settings, isPaperMode: toPaper ? 1 : 0 }, saveSettings);
    clearRulesOfTradingMode(cache);
    if (toPaper) setLocalStorageData(storedEndedLive, ended);
    else tellEndedLive();
    location.reload();
  };

  return (
    <>
      <FormControlLabel
        control={
          <HedgeSwitch
            checked={isPaperMode}
            disabled={isPending}
            onChange={(_, toPaper) => void change(toPaper)}
          />
        }
        label={
          <>
            {isPaperMode && <BlinkingDot />}
            Paper Trade
          </>
        }
        labelPlacement="start"
        slotProps={{ typography: { variant: 'body2', noWrap: true } }}
      />
      {question}
    </>
  );
};
