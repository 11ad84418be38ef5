import ContentCopy from '@mui/icons-material/ContentCopy';
import Download from '@mui/icons-material/Download';
import MoreVert from '@mui/icons-material/MoreVert';
import RestartAlt from '@mui/icons-material/RestartAlt';
import Straighten from '@mui/icons-material/Straighten';
import Tune from '@mui/icons-material/Tune';
import ZoomIn from '@mui/icons-material/ZoomIn';
import ZoomOut from '@mui/icons-material/ZoomOut';
import Menu from '@mui/material/Menu';
import MenuItem from '@mui/material/MenuItem';
import Stack from '@mui/material/Stack';
import { type MouseEvent, type ReactNode, type RefObject, useState } from 'react';
import { utcDay } from '../../../model';
import { ChartButton, copyPicture, downloadPicture } from '../../../ui/charts/page';
import type { StraddleDrawing } from './createStraddleChart';

interface Action {
  title: string;
  icon: ReactNode;
  act: () => void;
}

const buttonOf = ({ title, icon, act }: Action) => (
  <ChartButton key={title} title={title} onClick={act}>
    {icon}
  </ChartButton>
);

const MoreActions = ({ actions }: { actions: Action[] }) => {
  const [anchor, setAnchor] = useState<HTMLElement>();
  const close = () => setAnchor(undefined);
  return (
    <>
      <ChartButton title="More actions" onClick={({ currentTarget }) => setAnchor(currentTarget)}>
        <MoreVert />
      </ChartButton>
      <Menu open={Boolean(anchor)} anchorEl={anchor} onClose={close} onClick={close}>
        {actions.map(({ title, icon, act }) => (
          <MenuItem key={title} dense onClick={act} sx={{ gap: 1 }}>
            {icon}
            {title}
          </MenuItem>
        ))}
      </Menu>
    </>
  );
};

interface ChartToolbarProps {
  symbol: string;
  drawing: RefObject<StraddleDrawing | null>;
  isCompact: boolean;
  hasLeftScale: boolean;
  isMeasuring: boolean;
  onToggleMeasure: () => void;
  onOpenMenu: (event: MouseEvent<HTMLElement>) => void;
}

export const ChartToolbar = ({
  symbol,
  drawing,
  isCompact,
  hasLeftScale,
  isMeasuring,
  onToggleMeasure,
  onOpenMenu,
}: ChartToolbarProps) => {
  const picture = () => drawing.current!.picture();
  const viewActions: Action[] = [
    { title: 'Zoom In', icon: <ZoomIn />, act: () => drawing.current?.widenView(-0.2) },
    { title: 'Zoom Out', icon: <ZoomOut />, act: () => drawing.current?.widenView(0.25) },
    {
      title: 'Reset Zoom / Scroll to Realtime',
      icon: <RestartAlt />,
      act: () => drawing.current?.resetView(),
    },
  ];
  const pictureActions: Action[] = [
    {
      title: 'Download Image',
      icon: <Download />,
      act: () => downloadPicture(picture(), `${symbol}_straddle_chart_${utcDay()}.png`),
    },
    {
      title: 'Copy Image',
      icon: <ContentCopy />,
      act: () => copyPicture(picture()).catch((failure) => console.error('Copy chart failed:', failure)),
    },
  ];
  return (
    <Stack
      direction="row"
      sx={{ position: 'absolute', top: 6, left: hasLeftScale ? 82 : 8, zIndex: 5, gap: 0.5 }}
    >
      <ChartButton title="Measure (or Shift + Drag)" isOn={isMeasuring} onClick={onToggleMeasure}>
        <Straighten />
      </ChartButton>
      <ChartButton title="Chart Series Display" onClick={onOpenMenu}>
        <Tune />
      </ChartButton>
      {viewActions.map(buttonOf)}
      {isCompact ? <MoreActions actions={pictureActions} /> : pictureActions.map(buttonOf)}
    </Stack>
  );
};
