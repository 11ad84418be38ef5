import Box from '@mui/material/Box';
import { styled } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { useBrokerCredential } from '../../execution/page';
import { useInstrumentStoreContext } from '../../model/page';
import {
  useAreCopyRulesOffered,
  useAtmRules,
  useAutoDelta,
  useMtmMultiplierRule,
  useMultilegRules,
  useRollingFormRules,
  useRulesDesc,
  useSLTargetAtmData,
  useSLTargetMTMData,
  useTimeRule,
} from '../../rules/page';
import { type ActiveRecords, sentencesOf } from './sentences';

const rulesIn = <Rule,>(entry: { data: Rule[] } | never[] | undefined): Rule[] =>
  entry && 'data' in entry ? entry.data : [];

const useActiveRecords = (): ActiveRecords => {
  const { data: mtmMultipliers = [] } = useMtmMultiplierRule();
  return {
    descriptions: useRulesDesc().data ?? [],
    atmEntries: rulesIn(useAtmRules().data),
    multilegs: rulesIn(useMultilegRules().data),
    rolling: useRollingFormRules().rolling,
    autoDelta: useAutoDelta().data,
    mtmSl: useSLTargetMTMData('SL').data,
    mtmTarget: useSLTargetMTMData('Target').data,
    atmSl: useSLTargetAtmData('SL').data,
    atmTarget: useSLTargetAtmData('Target').data,
    timeEntries: useTimeRule().data ?? [],
    mtmMultipliers: useAreCopyRulesOffered() ? mtmMultipliers : [],
    accounts: useBrokerCredential().data?.data ?? [],
    underlying: useInstrumentStoreContext().instrumentName,
  };
};

const Table = styled('table')(({ theme: { palette } }) => ({
  width: '100%',
  borderCollapse: 'collapse',
  fontSize: 12,
  lineHeight: '16px',
  '& th, & td': { padding: '1px 4px', textAlign: 'left', verticalAlign: 'top' },
  '& td': { borderTop: `1px solid ${palette.divider}` },
  '& th': { fontWeight: 500, color: palette.text.secondary },
  '& tr > :first-of-type': { width: 48, textAlign: 'center' },
}));

/** Tells of every rule that is armed, in a sentence. */
export const ActiveRules = () => {
  const rows = sentencesOf(useActiveRecords()).map((sentence, place) => ({ sentence, number: place + 1 }));
  return (
    <Box sx={{ height: 75, overflowY: 'auto' }}>
      {rows.length === 0 ? (
        <Typography variant="body2" sx={{ lineHeight: '75px', textAlign: 'center', color: 'text.secondary' }}>
          No Active Rules
        </Typography>
      ) : (
        <Table aria-label="Active Rules">
          <thead>
            <tr>
              <th>Sr No</th>
              <th>Description</th>
            </tr>
          </thead>
          <tbody>
            {rows.map(({ sentence, number }) => (
              <tr key={number}>
                <td>{number}</td>
                <td>{sentence}</td>
              </tr>
            ))}
          </tbody>
        </Table>
      )}
    </Box>
  );
};
