import CandlestickChart from '@mui/icons-material/CandlestickChart';
import Launch from '@mui/icons-material/Launch';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import ListSubheader from '@mui/material/ListSubheader';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import { useTheme } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import { useState } from 'react';
import { AtmStraddleLabel, useInstrumentOhlc, usePrefetchOhlc } from '../marketdata/page';
import { byExpiry, ExpiringInstrumentOptions, formatIsoExpiryDate, stocks } from '../model';
import { useInstrumentStoreContext } from '../model/page';
import { IepTicker, SpotPriceTicker, SyntheticFutureTicker, useOpenSpotWindow } from '../rules/page';
import { green, red, selectMenuProps } from '../ui/page';
import { IndexSpotsWindow } from './headerBar/IndexSpotsWindow';
import { useContractChoice } from './headerBar/useContractChoice';
import { VixTicker } from './headerBar/VixTicker';

const indices = ExpiringInstrumentOptions.filter((name) => !stocks.includes(name));

/** The day's high or low. The second value stands in where the feed leaves the first one empty. */
const dayFigure = (...values: unknown[]): string =>
  (
    values.map((value) => Number.parseFloat(String(value))).find((value) => !Number.isNaN(value)) ?? 0
  ).toFixed(2);

const DayRange = () => {
  const { palette } = useTheme();
  const day = useInstrumentOhlc().data?.data;
  return (
    <span>
      L: <b style={{ color: red.E1(palette.mode) }}>{dayFigure(day?.LOW, day?.LP)}</b> H:{' '}
      <b style={{ color: green.E1(palette.mode) }}>{dayFigure(day?.HIGH, day?.HP)}</b>
    </span>
  );
};

/** Opens the spot window; in a plain browser its small stand-in. */
const useSpotWindow = () => {
  const openWindow = useOpenSpotWindow();
  const [isOpen, setIsOpen] = useState(false);
  const open = (tab: 'table' | 'chart') => setIsOpen(!openWindow(tab));
  return { open, popup: isOpen && <IndexSpotsWindow setOpen={setIsOpen} /> };
};

/** The header bar. It chooses what the whole page trades, and shows that market's figures. */
export const InstrumentSelectionPanel = () => {
  const { instrumentName, instrumentExpiry, indexContractExpirations, thirdPartyBroker } =
    useInstrumentStoreContext();
  const { changeInstrument, changeExpiry } = useContractChoice();
  const spotWindow = useSpotWindow();
  usePrefetchOhlc(thirdPartyBroker);

  const contracts = byExpiry(indexContractExpirations[instrumentName]);
  const options = (names: readonly string[]) =>
    names.map((name) => (
      <MenuItem key={name} value={name}>
        {name}
      </MenuItem>
    ));
  return (
    <Box
      sx={{
        display: 'flex',
        flexWrap: { xs: 'wrap', md: 'nowrap' },
        alignItems: 'center',
        gap: 1.5,
        // Where the bar is too short, the figures scroll: they must not lie under its other controls.
        minWidth: 0,
        overflowX: 'auto',
        px: 0.5,
        '& > *': { flexShrink: 0 },
        typography: 'body2',
        whiteSpace: 'nowrap',
        '@media (900px <= width < 1150px)': { zoom: 0.8, gap: 1 },
      }}
    >
      <Select
        size="small"
        value={instrumentName}
        onChange={({ target }) => changeInstrument(target.value)}
        MenuProps={selectMenuProps}
        inputProps={{ 'aria-label': 'Select instrument' }}
        sx={{ minWidth: 104, fontWeight: 600 }}
      >
        <ListSubheader>Index</ListSubheader>
        {options(indices)}
        <ListSubheader>Stocks</ListSubheader>
        {options(stocks)}
      </Select>
      {instrumentExpiry && contracts.length > 0 && (
        <Select
          size="small"
          value={contracts.some(({ expiry }) => expiry === instrumentExpiry) ? instrumentExpiry : ''}
          onChange={({ target }) => changeExpiry(target.value)}
          MenuProps={selectMenuProps}
          inputProps={{ 'aria-label': 'Select expiry date' }}
          sx={{ minWidth: 84 }}
        >
          {contracts.map(({ expiry }) => (
            <MenuItem key={expiry} value={expiry}>
              {formatIsoExpiryDate(expiry)}
            </MenuItem>
          ))}
        </Select>
      )}
      <Box sx={{ width: 236, fontSize: 12, lineHeight: 1.5 }}>
        <Box
          sx={{ display: 'flex', alignItems: 'center', gap: 0.5, borderBottom: 1, borderColor: 'divider' }}
        >
          Spot:
          <ButtonBase aria-label="Spot Table" onClick={() => spotWindow.open('table')}>
            <Launch sx={{ fontSize: 13 }} />
          </ButtonBase>
          <SpotPriceTicker />
        </Box>
        <DayRange />
      </Box>
      {/* Each figure has room for its widest value. Where the window is too narrow for one line, there are two. */}
      <Box
        sx={{
          display: 'grid',
          gridAutoFlow: 'column',
          gridTemplateRows: { xs: 'auto auto', xl: 'auto' },
          gridTemplateColumns: { xs: '168px 132px', xl: '136px 168px 88px 132px' },
          alignItems: 'center',
          columnGap: 1.5,
        }}
      >
        <SyntheticFutureTicker />
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5 }}>
          ATM: <AtmStraddleLabel />
          <Tooltip title="Straddle & Spot Chart (Spot, Synthetic, Straddle)">
            <ButtonBase aria-label="Straddle & Spot Chart" onClick={() => spotWindow.open('chart')}>
              <CandlestickChart />
            </ButtonBase>
          </Tooltip>
        </Box>
        <span>
          <IepTicker />
        </span>
        <VixTicker />
      </Box>
      {spotWindow.popup}
    </Box>
  );
};
