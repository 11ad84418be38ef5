import Download from '@mui/icons-material/Download';
import ExpandMore from '@mui/icons-material/ExpandMore';
import FilterAlt from '@mui/icons-material/FilterAlt';
import FilterAltOutlined from '@mui/icons-material/FilterAltOutlined';
import Accordion from '@mui/material/Accordion';
import AccordionDetails from '@mui/material/AccordionDetails';
import AccordionSummary from '@mui/material/AccordionSummary';
import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import IconButton from '@mui/material/IconButton';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import { useTheme } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useQueryClient } from '@tanstack/react-query';
import { enqueueSnackbar } from 'notistack';
import { lazy, Suspense, useMemo, useRef, useState } from 'react';
import { setting } from '../../model';
import { useInstrumentStoreContext, useOrderStoreContext, usePositionStories } from '../../model/page';
import { useUserSettings } from '../../shell/account/page';
import { derivativeType } from '../../ui/page';
import type { ActiveTable } from '../records';
import { ClosedPositionsTable } from './ClosedPositionsTable';
import { useColumnStorage } from './columnLayout';
import { getInitialColumns } from './columns';
import { exportPositionsWorkbook } from './exportPositions';
import { FilterSection } from './FilterSection';
import { FilterMTMSection, InsturmnetPositionValue, PositionMtm, PositionQtySummary } from './headFigures';
import { MatchPositions } from './MatchPositions';
import { BoughtPositionsTable, SoldPositionsTable } from './OpenPositionsTable';
import { Panel } from './Panel';
import { accordionStyle } from './positionsLayout';
import { type ActionFilter, SelectPercentage } from './SelectPercentage';
import { StillPanels } from './StillPanels';
import { usePositionsView } from './useShownPositions';

const ColumnManagementModal = lazy(async () => ({
  default: (await import('./ColumnManagementModal')).ColumnManagementModal,
}));

interface PositionsAccordionsProps {
  /** The column editor is open. */
  modalOpen: boolean;
  setModalOpen: (isOpen: boolean) => void;
}

/** The dashboard's "Positions" tab: what the shown account has sold, bought and closed. */
export const PositionsAccordions = ({ modalOpen, setModalOpen }: PositionsAccordionsProps) => {
  const { palette } = useTheme();
  const { primaryBroker, positionBroker, isMTMShow } = useInstrumentStoreContext();
  const { data: settings } = useUserSettings();
  const view = usePositionsView(positionBroker.id);
  const [actionFilter, setActionFilter] = useState<ActionFilter>('ALL');
  const [sold, setSold] = useState<string[]>([]);
  const [bought, setBought] = useState<string[]>([]);
  const [activeTable, setActiveTable] = useState<ActiveTable>(null);
  const [filterAnchor, setFilterAnchor] = useState<HTMLElement | null>(null);
  const area = useRef<HTMLDivElement>(null);

  const isColoured = setting(settings, 'cepeDiff');
  const initialColumns = useMemo(
    () => getInitialColumns(palette.mode, isColoured),
    [palette.mode, isColoured],
  );
  const { columnDefs, setColumnDefs } = useColumnStorage(initialColumns, settings);
  const selection = useMemo(() => [...bought, ...sold], [bought, sold]);
  const isPrimary = positionBroker.id === primaryBroker.id;
  const isMtmShown = isMTMShow && !setting(settings, 'hide_pnl');

  return (
    <Box
      ref={area}
      sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', placeContent: 'start stretch', gap: 1 }}
    >
      <Panel
        title="Sell Positions"
        head={
          <>
            <FilterButton onOpen={setFilterAnchor} />
            <ActionFilterSelect value={actionFilter} onChange={setActionFilter} />
            {isPrimary && (
              <>
                <SelectPercentage selectedPositions={selection} actionFilter={actionFilter} />
                <MatchPositions selectedPositions={selection} />
              </>
            )}
            <Typography variant="body2">Filter MTM {!isMtmShown && '(Hidden)'}</Typography>
            {isMtmShown && <FilterMTMSection />}
          </>
        }
        figures={<PositionValueSection />}
      >
        <SoldPositionsTable
          columnDefs={columnDefs}
          setSelected={setSold}
          onFocus={() => setActiveTable('sold')}
        />
      </Panel>
      <Panel
        title="Bought Positions"
        head={
          <Box sx={{ ml: 'auto' }}>
            <PositionQtySummary tableType="Bought" />
          </Box>
        }
      >
        <BoughtPositionsTable
          columnDefs={columnDefs}
          setSelected={setBought}
          onFocus={() => setActiveTable('bought')}
        />
      </Panel>
      <Accordion aria-label="Closed Positions" slotProps={{ transition: { unmountOnExit: true } }}>
        <AccordionSummary expandIcon={<ExpandMore />} sx={accordionStyle}>
          <Typography variant="subtitle2">Closed Positions</Typography>
        </AccordionSummary>
        <AccordionDetails sx={{ p: 0 }}>
          <ClosedPositionsTable
            isActive={activeTable === 'closed'}
            onFocus={() => setActiveTable('closed')}
          />
        </AccordionDetails>
      </Accordion>
      {/* A newly chosen account or filter has room for all its rows at once. */}
      <StillPanels key={view} area={area} />
      <FilterSection brokerId={positionBroker.id} anchorEl={filterAnchor} setAnchorEl={setFilterAnchor} />
      <Suspense>
        {modalOpen && (
          <ColumnManagementModal
            open
            onClose={() => setModalOpen(false)}
            columns={columnDefs}
            initialColumns={initialColumns}
            onSave={setColumnDefs}
          />
        )}
      </Suspense>
    </Box>
  );
};

const FilterButton = ({ onOpen }: { onOpen: (anchor: HTMLElement) => void }) => {
  const { instrumentFilters, expiryFilters } = useOrderStoreContext();
  const isFiltered = [instrumentFilters, expiryFilters].some((filters) =>
    Object.values(filters).includes(false),
  );
  return (
    <IconButton
      edge="start"
      aria-label="Filter positions"
      aria-pressed={isFiltered}
      onClick={({ currentTarget }) => onOpen(currentTarget)}
    >
      {isFiltered ? <FilterAlt color="primary" /> : <FilterAltOutlined />}
    </IconButton>
  );
};

interface ActionFilterSelectProps {
  value: ActionFilter;
  onChange: (filter: ActionFilter) => void;
}

const ActionFilterSelect = ({ value, onChange }: ActionFilterSelectProps) => {
  const { palette } = useTheme();
  const colour = value === 'ALL' ? undefined : derivativeType[value](palette.mode);
  return (
    <Select
      size="small"
      value={value}
      onChange={({ target }) => onChange(target.value)}
      inputProps={{ 'aria-label': 'Option type' }}
      sx={{
        color: colour,
        '& .MuiOutlinedInput-notchedOutline.MuiOutlinedInput-notchedOutline': { borderColor: colour },
      }}
    >
      <MenuItem value="ALL" dense>
        All
      </MenuItem>
      <MenuItem value="CE" dense>
        CE
      </MenuItem>
      <MenuItem value="PE" dense>
        PE
      </MenuItem>
    </Select>
  );
};

/** The value of the shown positions, the quantity that is sold, and the button that exports them as a spreadsheet. */
const PositionValueSection = () => {
  const cache = useQueryClient();
  const { primaryBroker, positionBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(positionBroker.id);
  const download = () => {
    if (story?.data.length) return exportPositionsWorkbook(cache, positionBroker);
    enqueueSnackbar('No data to export', { variant: 'warning' });
  };
  return (
    <>
      <InsturmnetPositionValue />
      {positionBroker.id !== primaryBroker.id && (
        <>
          <Divider orientation="vertical" flexItem />
          <PositionMtm />
        </>
      )}
      <PositionQtySummary tableType="Sold" />
      <Tooltip title="Download Positions (Excel)">
        <IconButton edge="end" onClick={download}>
          <Download />
        </IconButton>
      </Tooltip>
    </>
  );
};
