import FirstPage from '@mui/icons-material/FirstPage';
import LastPage from '@mui/icons-material/LastPage';
import NavigateBefore from '@mui/icons-material/NavigateBefore';
import NavigateNext from '@mui/icons-material/NavigateNext';
import IconButton from '@mui/material/IconButton';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import type { GridApi } from 'ag-grid-community';
import type { AgGridReact } from 'ag-grid-react';
import { type RefObject, useEffect, useState } from 'react';
import type { ThemeMode } from '../../model';
import { gray } from '../../ui/page';

export const PAGE_SIZES = [10, 20, 50, 100];

const LOOK_AGAIN_MS = 50;

const beforeTheGrid = { page: 0, pages: 0, size: 10, rows: 0 };

const readPages = (api: GridApi): typeof beforeTheGrid => ({
  page: api.paginationGetCurrentPage() + 1,
  pages: api.paginationGetTotalPages(),
  size: api.paginationGetPageSize(),
  rows: api.paginationGetRowCount(),
});

interface AgCustomPaginationProps<Row> {
  gridRef: RefObject<AgGridReact<Row> | null>;
  themeMode: ThemeMode;
  /** The bar stands above the grid. */
  isTop?: boolean;
}

/** The paging bar of a data grid. */
export const AgCustomPagination = <Row,>({ gridRef, themeMode, isTop }: AgCustomPaginationProps<Row>) => {
  const [{ page, pages, size, rows }, setPages] = useState(beforeTheGrid);

  useEffect(() => {
    let api: GridApi<Row> | undefined;
    let timer: ReturnType<typeof setTimeout>;
    const read = () => api && setPages(readPages(api));
    const look = () => {
      api = gridRef.current?.api;
      if (!api) {
        timer = setTimeout(look, LOOK_AGAIN_MS);
        return;
      }
      api.addEventListener('paginationChanged', read);
      read();
    };
    look();
    return () => {
      clearTimeout(timer);
      if (api && !api.isDestroyed()) api.removeEventListener('paginationChanged', read);
    };
  }, [gridRef]);

  const api = () => gridRef.current?.api;
  const line = `1px solid ${themeMode === 'dark' ? gray[600] : gray[200]}`;
  const isAtStart = page <= 1;
  const isAtEnd = page >= pages;
  const buttons = [
    { label: 'First page', Icon: FirstPage, isOff: isAtStart, go: () => api()?.paginationGoToFirstPage() },
    {
      label: 'Previous page',
      Icon: NavigateBefore,
      isOff: isAtStart,
      go: () => api()?.paginationGoToPreviousPage(),
    },
    { label: 'Next page', Icon: NavigateNext, isOff: isAtEnd, go: () => api()?.paginationGoToNextPage() },
    { label: 'Last page', Icon: LastPage, isOff: isAtEnd, go: () => api()?.paginationGoToLastPage() },
  ].map(({ label, Icon, isOff, go }) => (
    <IconButton key={label} size="small" edge="end" aria-label={label} disabled={isOff} onClick={go}>
      <Icon />
    </IconButton>
  ));

  return (
    <Stack
      direction="row"
      sx={{
        alignItems: 'center',
        justifyContent: 'flex-end',
        gap: 1,
        px: 1.5,
        py: 0.5,
        [isTop ? 'borderBottom' : 'borderTop']: line,
      }}
    >
      <Typography variant="body2" component="label">
        Page Size:{' '}
        <Select
          size="small"
          value={size}
          inputProps={{ 'aria-label': 'Page Size' }}
          onChange={({ target }) => api()?.setGridOption('paginationPageSize', target.value)}
        >
          {PAGE_SIZES.map((choice) => (
            <MenuItem key={choice} value={choice}>
              {choice}
            </MenuItem>
          ))}
        </Select>
      </Typography>
      <Typography variant="body2" sx={{ minWidth: 110, textAlign: 'center' }}>
        <b>{rows === 0 ? 0 : (page - 1) * size + 1}</b> to <b>{Math.min(page * size, rows)}</b> of{' '}
        <b>{rows}</b>
      </Typography>
      {buttons.slice(0, 2)}
      <Typography variant="body2">
        Page <b>{page}</b> of <b>{pages}</b>
      </Typography>
      {buttons.slice(2)}
    </Stack>
  );
};
