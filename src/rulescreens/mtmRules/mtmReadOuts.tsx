import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { indianCurrencyFormatter } from '../../model';
import { gainColour, percentOf, signedPercent, signedRupees, useMtmData } from '../../rules/page';

const useMtmOf = (accountId: number): number => useMtmData(accountId).data?.data ?? 0;

interface PrimaryMtmLiveDisplayProps {
  brokerId: number;
  activePrimaryMargin: number;
}

export const PrimaryMtmLiveDisplay = ({ brokerId, activePrimaryMargin }: PrimaryMtmLiveDisplayProps) => {
  const mtm = useMtmOf(brokerId);
  const color = gainColour(mtm);
  return (
    <Typography variant="caption" noWrap>
      Current MTM:{' '}
      <Box component="b" sx={{ display: 'inline-block', minWidth: 80, color }}>
        {indianCurrencyFormatter(mtm)}
      </Box>
      <Box component="b" sx={{ color }}>
        ({signedPercent(percentOf(mtm, activePrimaryMargin))})
      </Box>
    </Typography>
  );
};

interface RowMtmLiveDisplayProps {
  brokerId: number;
  primaryMargin: number;
  /** "MTM" shows rupees, anything else percent of the margin. */
  reachType?: string;
}

export const RowMtmLiveDisplay = ({ brokerId, primaryMargin, reachType }: RowMtmLiveDisplayProps) => {
  const mtm = useMtmOf(brokerId);
  const isRupees = reachType === 'MTM';
  const value = isRupees ? mtm : percentOf(mtm, primaryMargin);
  return (
    <Typography variant="caption" noWrap sx={{ fontWeight: 'bold', color: gainColour(value) }}>
      {isRupees ? signedRupees(value) : signedPercent(value)}
    </Typography>
  );
};
