import PlayArrow from '@mui/icons-material/PlayArrow';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import { useBrokerCredential } from '../../execution/page';
import { isMarketOpen } from '../../marketdata/page';
import { setting, takesPart } from '../../model';
import { useTimeStoreContext } from '../../model/page';
import { useManualReconcile } from '../../rules/page';
import { useUserSettings } from '../../shell/account/page';
import { ToolbarButton } from './ToolbarButton';

/** Brings the family accounts in line with the primary account, and counts down to when that happens by itself. */
export const ReconcileButton = () => {
  const { data: accounts } = useBrokerCredential();
  const { data: settings } = useUserSettings();
  const { isReconcileDone, reconcileTimer } = useTimeStoreContext();
  const { reconcile, reconcileLoading } = useManualReconcile();

  const copying = (accounts?.data ?? []).filter(takesPart);
  const isBusy = reconcileLoading || (!isReconcileDone && copying.length > 1);
  const isCounting = setting(settings, 'autoReconcile') && copying.length > 1 && isMarketOpen();
  return (
    <ToolbarButton title="Reconcile Positions" disabled={isBusy} onClick={reconcile}>
      {isCounting && (
        <Typography variant="body2" sx={{ width: '2ch', textAlign: 'right' }}>
          {reconcileTimer}
        </Typography>
      )}
      {isBusy ? <CircularProgress size={16} color="inherit" /> : <PlayArrow />}
      {/* Notices call the button by this name. On half a screen it would cut off the closing session's countdown. */}
      <Typography variant="body2" sx={{ fontWeight: 600, '@media (width < 1050px)': { display: 'none' } }}>
        Reconcile
      </Typography>
    </ToolbarButton>
  );
};
