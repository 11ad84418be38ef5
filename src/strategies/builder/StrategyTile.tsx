import ButtonBase from '@mui/material/ButtonBase';
import { alpha, styled } from '@mui/material/styles';
import { brand, readable } from '../../ui/page';
import type { StrategyDefinition } from '../records';

const Tile = styled(ButtonBase)(({ theme }) => ({
  ...theme.typography.body2,
  flexDirection: 'column',
  justifyContent: 'flex-start',
  padding: '2px 4px 6px',
  border: `1px solid ${theme.palette.divider}`,
  borderRadius: 8,
  '& svg': { maxWidth: '100%' },
  '&:hover': { backgroundColor: theme.palette.action.hover },
  '&[aria-pressed=true]': {
    fontWeight: 700,
    color: readable.primary(theme.palette.mode),
    borderColor: 'currentColor',
    backgroundColor: alpha(brand[300], 0.12),
  },
}));

interface StrategyTileProps {
  strategy: StrategyDefinition;
  isSelected: boolean;
  onSelect: () => void;
}

export const StrategyTile = ({ strategy: { icon: Icon, name }, isSelected, onSelect }: StrategyTileProps) => (
  <Tile aria-pressed={isSelected} onClick={onSelect}>
    <Icon width={100} height={52} />
    {name}
  </Tile>
);
