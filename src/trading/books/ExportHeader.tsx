import Download from '@mui/icons-material/Download';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import type { ColDef, GridApi, IHeaderParams } from 'ag-grid-community';

interface ExportHeaderProps<Row> extends IHeaderParams<Row> {
  onExport: (api: GridApi<Row>) => void;
}

const ExportHeader = <Row,>({ displayName, api, onExport }: ExportHeaderProps<Row>) => (
  <Stack direction="row" sx={{ alignItems: 'center', gap: 0.5 }}>
    {displayName}
    <Tooltip title="Export to Excel">
      <IconButton
        size="small"
        edge="end"
        // `edge` brings a margin that would make the header scroll under its own button.
        sx={{ mr: 0 }}
        aria-label="Export to Excel"
        onClick={(event) => {
          // A click that reached the header would sort the column.
          event.stopPropagation();
          onExport(api);
        }}
      >
        <Download fontSize="small" />
      </IconButton>
    </Tooltip>
  </Stack>
);

/** Puts the export button beside a column's name. */
export const withExport = <Row,>(onExport: (api: GridApi<Row>) => void): ColDef<Row> => ({
  headerComponentParams: {
    innerHeaderComponent: ExportHeader,
    innerHeaderComponentParams: { onExport },
  },
});
