import Delete from '@mui/icons-material/DeleteOutlined';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import FormHelperText from '@mui/material/FormHelperText';
import IconButton from '@mui/material/IconButton';
import MenuItem from '@mui/material/MenuItem';
import { styled } from '@mui/material/styles';
import TextField, { type TextFieldProps } from '@mui/material/TextField';
import type { CustomOrderLeg } from '../../execution';
import { formatIsoExpiryDate } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { derivativeFont, green, red, selectMenuProps } from '../../ui/page';
import type { LegContract, LegScreen } from '../records';
import { LegPrice } from './LegPrice';
import { PriceField } from './PriceField';
import { SelectAutoCompleteCustom } from './SelectAutoCompleteCustom';

const ORDER_TYPES: CustomOrderLeg['orderType'][] = ['Market', 'Market Protection', 'Limit'];
const MULTIPLIERS = Array.from({ length: 20 }, (_, place) => place + 1);

const LOOKS = {
  custom: { height: 28, pricePlaceholder: 'Enter Limit Price', hasCaptions: true },
  prebuilt: { height: 24, pricePlaceholder: 'Limit Price', hasCaptions: false },
};

const Row = styled('fieldset')(({ theme }) => ({
  display: 'grid',
  gridTemplateColumns:
    '28px 88px minmax(72px, 0.8fr) 34px minmax(84px, 1.2fr) minmax(76px, 1.2fr) 78px 56px 28px',
  alignItems: 'center',
  columnGap: 6,
  margin: 0,
  padding: 0,
  border: 0,
  ...theme.typography.body1,
  '&& .MuiSelect-select.MuiInputBase-input': { paddingRight: 24 },
  '& .MuiSelect-icon': { right: 2 },
}));

const Toggle = styled(ButtonBase)({
  alignSelf: 'stretch',
  borderRadius: 6,
  font: 'inherit',
  fontWeight: 700,
});

type ChoiceProps = TextFieldProps & { caption: string; isCaptionShown?: boolean };

const Choice = ({ caption, isCaptionShown, ...field }: ChoiceProps) => (
  <TextField
    select
    size="small"
    label={isCaptionShown ? caption : undefined}
    slotProps={{ select: { MenuProps: selectMenuProps, SelectDisplayProps: { 'aria-label': caption } } }}
    {...field}
  />
);

const itemsOf = <Value extends string | number>(
  values: readonly Value[],
  textOf: (value: Value) => string = String,
) =>
  values.map((value) => (
    <MenuItem key={value} value={value} dense>
      {textOf(value)}
    </MenuItem>
  ));

interface CustomOrderLegRowProps {
  leg: CustomOrderLeg;
  place: number;
  contract: LegContract;
  screen: LegScreen;
  onEdit: (change: Partial<CustomOrderLeg>) => void;
  /** Absent for the only leg. */
  onRemove?: () => void;
}

export const CustomOrderLegRow = ({
  leg,
  place,
  contract,
  screen,
  onEdit,
  onRemove,
}: CustomOrderLegRowProps) => {
  const { atmPrice } = useInstrumentStoreContext();
  const { height, pricePlaceholder, hasCaptions } = LOOKS[screen];
  const isBuy = leg.type === 'Buy';
  const ofContract = { disabled: contract.strikes.length === 0, error: Boolean(leg.strikeError) };

  return (
    <Row aria-label={`Leg ${place + 1}`} sx={{ '& .MuiOutlinedInput-root': { height } }}>
      <Toggle
        aria-label={leg.type}
        onClick={() => onEdit({ type: isBuy ? 'Sell' : 'Buy' })}
        sx={{ color: '#fff', bgcolor: isBuy ? green[500] : red[400] }}
      >
        {isBuy ? 'B' : 'S'}
      </Toggle>
      <Choice
        caption="Expiry"
        value={contract.expiries.includes(leg.expiry) ? leg.expiry : ''}
        onChange={({ target }) => onEdit({ expiry: target.value })}
        {...ofContract}
      >
        {hasCaptions && (
          <MenuItem value="" dense disabled>
            Select Expiry
          </MenuItem>
        )}
        {itemsOf(contract.expiries, formatIsoExpiryDate)}
      </Choice>
      <SelectAutoCompleteCustom
        options={contract.strikes}
        value={Number(leg.strike) || null}
        onChange={(strike) => onEdit({ strike })}
        atmValue={atmPrice}
        height={height}
        {...ofContract}
      />
      <Toggle
        onClick={() => onEdit({ derivativeType: leg.derivativeType === 'CE' ? 'PE' : 'CE' })}
        sx={{
          border: 1,
          borderColor: 'divider',
          color: ({ palette }) => derivativeFont[leg.derivativeType](palette.mode),
        }}
      >
        {leg.derivativeType}
      </Toggle>
      <Choice
        caption="Order Type"
        isCaptionShown={hasCaptions}
        value={leg.orderType}
        onChange={({ target }) => onEdit({ orderType: target.value as CustomOrderLeg['orderType'] })}
      >
        {itemsOf(ORDER_TYPES)}
      </Choice>
      {leg.orderType !== 'Market' && (
        <PriceField
          leg={leg}
          placeholder={pricePlaceholder}
          onChange={(limitPrice) => onEdit({ limitPrice })}
        />
      )}
      <Choice
        caption="Multiplier"
        isCaptionShown={hasCaptions}
        value={leg.multiplier}
        onChange={({ target }) => onEdit({ multiplier: Number(target.value) })}
        sx={{ gridColumn: 7 }}
      >
        {itemsOf(MULTIPLIERS)}
      </Choice>
      <Box className="price" title="Last price" sx={{ textAlign: 'right', fontWeight: 600 }}>
        <LegPrice leg={leg} contract={contract} screen={screen} />
      </Box>
      <IconButton
        edge="end"
        aria-label="Remove leg"
        disabled={!onRemove}
        onClick={onRemove}
        sx={{ maxHeight: height, m: 0 }}
      >
        <Delete fontSize="small" />
      </IconButton>
      {leg.strikeError && (
        <FormHelperText error sx={{ gridArea: '2 / 3 / auto / 6' }}>
          {leg.strikeError}
        </FormHelperText>
      )}
      {leg.limitError && (
        <FormHelperText error sx={{ gridArea: '2 / 6 / auto / -1' }}>
          {leg.limitError}
        </FormHelperText>
      )}
    </Row>
  );
};
