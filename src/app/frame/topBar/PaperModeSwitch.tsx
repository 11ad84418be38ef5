import Box from '@mui/material/Box';
import FormControlLabel from '@mui/material/FormControlLabel';
import { keyframes } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useEffect } from 'react';
import { useBrokerCredential } from '../../../execution/page';
import { setting } from '../../../model';
import {
  clearRulesOfTradingMode,
  endedByPaper,
  saveWithoutMtmLimits,
  tellWhatPaperEnded,
  tellWhenLive,
  toPaperText,
  useEndingQuestion,
} from '../../../rules/page';
import { useUpsertSettings, useUserSettings } from '../../../shell/account/page';
import { logInfo } from '../../../shell/logging/page';
import { green, HedgeSwitch, notifyFailure, settingTabs, useUtilityStoreContext } from '../../../ui/page';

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

/** Switches between paper trading and live trading. Both begin with a fresh page and without rules. */
export const PaperModeSwitch = () => {
  const cache = useQueryClient();
  const { data: settings } = useUserSettings();
  const { data: accounts } = useBrokerCredential();
  const { mutateAsync: saveSettings, isPending } = useUpsertSettings();
  const { setOpenSetting, setSettingTab } = useUtilityStoreContext();
  const isPaperMode = setting(settings, 'isPaperMode');
  const { mayEnd, question } = useEndingQuestion();
  useEffect(() => tellWhatPaperEnded(cache), [cache]);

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
    const deed = toPaper
      ? { title: 'Switch to paper trading?', text: toPaperText(cache) }
      : { title: 'Switch to live trading?' };
    if (!(await mayEnd({ ...deed, confirmLabel: 'Switch' }))) return;
    logInfo('User Action Switch Paper Mode', { isPaperMode: toPaper });
    const ended = toPaper ? endedByPaper(cache) : '';
    try {
      // A level that was set on the MTM of one mode would close the positions of the other.
      await saveWithoutMtmLimits(cache, { ...settings, isPaperMode: toPaper ? 1 : 0 }, saveSettings);
    } catch (failure) {
      notifyFailure(failure, 'Save Settings failed. ');
      return;
    }
    clearRulesOfTradingMode(cache);
    if (ended) tellWhenLive(cache, ended);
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
