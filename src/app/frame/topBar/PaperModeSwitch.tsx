import Box from '@mui/material/Box';
import FormControlLabel from '@mui/material/FormControlLabel';
import { keyframes } from '@mui/material/styles';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { useBrokerCredential } from '../../../execution/page';
import { setting } from '../../../model';
import { clearRulesOfTradingMode, saveWithoutMtmLimits, useEndingQuestion } from '../../../rules/page';
import { useUpsertSettings, useUserSettings } from '../../../shell/account/page';
import { logInfo } from '../../../shell/logging/page';
import { green, HedgeSwitch, settingTabs, useUtilityStoreContext } from '../../../ui/page';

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
    if (toPaper) await saveSettings({ ...settings, isPaperMode: 1 });
    // A level that was set on the paper MTM would close the live positions.
    else await saveWithoutMtmLimits(cache, { ...settings, isPaperMode: 0 }, saveSettings);
    clearRulesOfTradingMode(cache);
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
