import Close from '@mui/icons-material/Close';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import MenuItem from '@mui/material/MenuItem';
import Modal from '@mui/material/Modal';
import Stack from '@mui/material/Stack';
import { styled } from '@mui/material/styles';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { enqueueSnackbar } from 'notistack';
import { type SubmitEvent, useId } from 'react';
import { DEFAULT_TICK_SIZE } from '../../model';
import type { ReportedOrder } from '../../orderupdates/page';
import { logInfo } from '../../shell/logging/page';
import { ignoreWheel } from '../quantity/QuantityField';
import { changeTo, faultIn, type OrderChange } from './orderActions';

const BoxStyled = styled(Box)(({ theme }) => ({
  position: 'absolute',
  top: '50%',
  left: '50%',
  transform: 'translate(-50%, -50%)',
  width: 400,
  padding: theme.spacing(2.5),
  backgroundColor: theme.palette.background.paper,
  border: '2px solid #000',
  boxShadow: theme.shadows[24],
}));

interface EditOrderModalProps {
  order: ReportedOrder;
  isEditModalOpen: boolean;
  onClose: () => void;
  onSubmit: (change: OrderChange) => void;
  /** "MARKET" or "LIMIT". */
  modifiedOrderType: string;
  setModifiedOrderType: (type: string) => void;
  /** The price as the trader has typed it. */
  modifiedLimitPrice: string;
  setModifiedLimitPrice: (price: string) => void;
}

/** Asks for another type or limit price of an open order. */
export const EditOrderModal = ({
  order,
  isEditModalOpen,
  onClose,
  onSubmit,
  modifiedOrderType,
  setModifiedOrderType,
  modifiedLimitPrice,
  setModifiedLimitPrice,
}: EditOrderModalProps) => {
  const titleId = useId();

  const save = (event: SubmitEvent) => {
    event.preventDefault();
    const change = changeTo(modifiedOrderType, modifiedLimitPrice);
    const fault = faultIn(change);
    if (fault) {
      enqueueSnackbar(fault, { variant: 'error' });
      return;
    }
    logInfo('User Action Modify Order', change);
    onSubmit(change);
    onClose();
  };

  return (
    <Modal open={isEditModalOpen} onClose={onClose} aria-labelledby={titleId}>
      <BoxStyled>
        <Stack component="form" noValidate spacing={2} onSubmit={save}>
          <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between' }}>
            <div>
              <Typography id={titleId} variant="h6" component="h2">
                Modify Order
              </Typography>
              <Typography variant="body2">
                {order.side} {order.quantity} {order.tradingSymbol || order.brokerSymbol}
              </Typography>
            </div>
            <IconButton size="small" aria-label="Close" onClick={onClose}>
              <Close />
            </IconButton>
          </Stack>
          <TextField
            select
            label="Order Type"
            value={modifiedOrderType}
            onChange={({ target }) => setModifiedOrderType(target.value)}
          >
            <MenuItem value="MARKET">Market</MenuItem>
            <MenuItem value="LIMIT">Limit</MenuItem>
          </TextField>
          {modifiedOrderType !== 'MARKET' && (
            <TextField
              type="number"
              label="Limit Price"
              helperText="Limit Price should be valid."
              value={modifiedLimitPrice}
              onChange={({ target }) => setModifiedLimitPrice(target.value)}
              onFocus={({ target }) => target.select()}
              slotProps={{ htmlInput: { ref: ignoreWheel, min: 0, step: DEFAULT_TICK_SIZE } }}
              sx={({ palette }) => ({ colorScheme: palette.mode })}
              autoFocus
            />
          )}
          <Button type="submit" variant="contained">
            Save
          </Button>
        </Stack>
      </BoxStyled>
    </Modal>
  );
};
