import FilterAlt from '@mui/icons-material/FilterAlt';
import FilterAltOutlined from '@mui/icons-material/FilterAltOutlined';
import Checkbox from '@mui/material/Checkbox';
import FormControlLabel from '@mui/material/FormControlLabel';
import IconButton from '@mui/material/IconButton';
import Popover from '@mui/material/Popover';
import Stack from '@mui/material/Stack';
import { useTheme } from '@mui/material/styles';
import Table from '@mui/material/Table';
import TableBody from '@mui/material/TableBody';
import TableCell from '@mui/material/TableCell';
import TableContainer from '@mui/material/TableContainer';
import TableHead from '@mui/material/TableHead';
import TableRow from '@mui/material/TableRow';
import { memo, useState } from 'react';
import { type AtmValuesEntry, atmValuesKey } from '../../marketdata';
import { ExpiringInstrumentOptions } from '../../model';
import { useCacheEntry } from '../../model/page';
import type { IndexQuoteMap } from '../../shell/records';
import { green, red } from '../../ui/page';
import { indexQuotesKey } from '../keys';
import { spotCells } from './spotCells';

interface SpotTableRowProps {
  name: string;
  index?: IndexQuoteMap[string];
  atm?: AtmValuesEntry;
}

const SpotTableRow = memo(({ name, index, atm }: SpotTableRowProps) => {
  const { mode, text } = useTheme().palette;
  const { spot, gain, change, atmValue, atmPercent, high, low } = spotCells(index, atm);
  return (
    <TableRow hover>
      <TableCell sx={{ fontWeight: 600 }}>{name}</TableCell>
      <TableCell>{spot}</TableCell>
      <TableCell style={{ color: gain === 0 ? text.secondary : (gain > 0 ? green : red).E1(mode) }}>
        {change}
      </TableCell>
      <TableCell>{atmValue}</TableCell>
      <TableCell sx={{ fontWeight: 'bold' }}>{atmPercent}</TableCell>
      <TableCell>{high}</TableCell>
      <TableCell>{low}</TableCell>
    </TableRow>
  );
});

const SpotRows = ({ names }: { names: readonly string[] }) => {
  const { data: quotes } = useCacheEntry(indexQuotesKey);
  const { data: atmValues } = useCacheEntry(atmValuesKey);
  return names.map((name) => (
    <SpotTableRow key={name} name={name} index={quotes?.[name]} atm={atmValues?.[name]} />
  ));
};

interface FilterProps {
  /** The underlyings to list; all while it is empty. */
  filter: string[];
  onFilter: (filter: string[]) => void;
}

const FilterButton = ({ filter, onFilter }: FilterProps) => {
  const [anchor, setAnchor] = useState<HTMLElement>();
  const isSet = filter.length > 0;
  return (
    <>
      <IconButton
        edge="end"
        aria-label="Filter instruments"
        aria-pressed={isSet}
        onClick={({ currentTarget }) => setAnchor(currentTarget)}
      >
        {isSet ? <FilterAlt color="primary" /> : <FilterAltOutlined />}
      </IconButton>
      <Popover
        open={Boolean(anchor)}
        anchorEl={anchor}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
        onClose={() => setAnchor(undefined)}
      >
        <Stack sx={{ gap: 1.25, p: 1.5 }}>
          {ExpiringInstrumentOptions.map((name) => (
            <FormControlLabel
              key={name}
              label={name}
              control={<Checkbox checked={filter.includes(name)} />}
              onChange={(_, isChecked) =>
                onFilter(isChecked ? [...filter, name] : filter.filter((one) => one !== name))
              }
            />
          ))}
        </Stack>
      </Popover>
    </>
  );
};

/** Spot, change, ATM straddle and range of every underlying. */
export const SpotTable = ({ filter, onFilter }: FilterProps) => (
  <TableContainer>
    <Table
      stickyHeader
      sx={{
        minWidth: 620,
        tableLayout: 'fixed',
        whiteSpace: 'nowrap',
        '& td': { py: 1, fontSize: 13 },
        '& tr > :not(:first-of-type)': { textAlign: 'right' },
      }}
    >
      <TableHead>
        <TableRow>
          <TableCell width={148}>
            Instrument Name <FilterButton filter={filter} onFilter={onFilter} />
          </TableCell>
          {['Spot Price', 'Change', 'ATM Value', 'ATM %', 'High', 'Low'].map((title) => (
            <TableCell key={title} width={title === 'Change' ? '21%' : undefined}>
              {title}
            </TableCell>
          ))}
        </TableRow>
      </TableHead>
      <TableBody>
        <SpotRows
          names={ExpiringInstrumentOptions.filter((name) => filter.length === 0 || filter.includes(name))}
        />
      </TableBody>
    </Table>
  </TableContainer>
);
