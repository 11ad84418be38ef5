import Box from '@mui/material/Box';
import Card from '@mui/material/Card';
import Divider from '@mui/material/Divider';
import { gridConfig } from '../../ui/page';
import { limitUnits, strikeLimits } from './choices';
import {
  ChoiceSetting,
  NumberSetting,
  QuantityCodeSetting,
  StopLossModeSetting,
  SwitchSetting,
} from './fields';
import { AlignedFields, SettingSection } from './SettingSection';

export const RMSTab = () => (
  <Card>
    <QuantityAndStrikeLimits />
    <Divider />
    <SlTargetSettings />
    <Divider />
    <MtmSettings />
  </Card>
);

const QuantityAndStrikeLimits = () => (
  <SettingSection title="Quantity & Strike Limits">
    <AlignedFields size={gridConfig}>
      <ChoiceSetting
        name="max_strike"
        label="Max Strike to Order"
        info="Limits how far ITM or OTM the system is allowed to place orders."
        choices={strikeLimits}
        none=""
      />
      <NumberSetting
        name="order_slice_lot"
        label="Order Slice (Lots)"
        info="Splits a large order into smaller slices by lot count."
        placeholder="Lots per slice (optional)"
        min={0}
        showsZero
      />
      <NumberSetting
        name="max_quantity"
        label="Max Quantity"
        info="Maximum total quantity allowed for orders from this setup."
        placeholder="Enter Max Quantity"
      />
      <NumberSetting
        name="max_nifty_qty"
        label="Max Nifty Stike Qty"
        info="Maximum quantity allowed per Nifty strike when trading Nifty."
        placeholder="Max Nifty Stike Qty"
      />
      <NumberSetting
        name="max_sensex_qty"
        label="Max Sensex Stike Qty"
        info="Maximum quantity allowed per Sensex strike when trading Sensex."
        placeholder="Max Sensex Stike Qty"
      />
      <NumberSetting
        name="max_common_qty"
        label="Max Common Stike Qty"
        info="Shared per-strike quantity cap used when index-specific caps do not apply."
        placeholder="Max Common Stike Qty"
      />
      <NumberSetting
        name="sell_multiplier"
        label="Sell Multiplier"
        info="Multiplies the calculated quantity for sell-side orders."
        placeholder="Enter Sell Multiplier (Default 1)"
      />
      <NumberSetting
        name="buy_multiplier"
        label="Buy Multiplier"
        info="Multiplies the calculated quantity for buy-side orders."
        placeholder="Enter Buy Multiplier (Default 1)"
      />
    </AlignedFields>
  </SettingSection>
);

const SlTargetSettings = () => (
  <SettingSection title="SL / Target Settings">
    <AlignedFields size={gridConfig}>
      <SwitchSetting
        name="sl_broker"
        label="SL At Broker"
        info="Places and manages stoploss orders directly at the broker instead of only inside the app."
      />
      <SwitchSetting name="hide_pnl" label="Hide PnL" />
    </AlignedFields>
    <Box
      sx={{
        display: 'grid',
        columnGap: 2,
        rowGap: 1.5,
        // The first two stand in line with the quarters above and below, the other three share what is left.
        gridTemplateColumns: { xs: '1fr 1fr', md: 'calc(25% - 12px) calc(25% - 12px) repeat(3, 1fr)' },
      }}
    >
      <Box role="group" aria-label="Stoploss" sx={{ display: 'contents' }}>
        <NumberSetting
          name="predefined_sl"
          label="Predefined Stoploss"
          info="Default stoploss value applied to positions."
          placeholder="Enter Predefined Stoploss"
          asTyped
        />
        <StopLossModeSetting
          name="is_trailing"
          label="Stoploss Mode"
          info="Chooses whether the stoploss stays fixed or trails as profit improves."
        />
        <ChoiceSetting
          name="sl_type"
          label="Type"
          info="Defines whether stoploss values are interpreted in points or percentage."
          choices={limitUnits}
        />
        <QuantityCodeSetting
          name="sl_quantity"
          fractionInfo="Selects how much of the position the stoploss action should apply to."
          actionInfo="Defines what happens when stoploss is hit, such as exit, add, or move logic."
        />
      </Box>
      <Box role="group" aria-label="Target" sx={{ display: 'contents' }}>
        <Box sx={{ gridColumnStart: 1 }}>
          <NumberSetting
            name="predefined_target"
            label="Predefined Target"
            info="Default profit target value applied to positions."
            placeholder="Enter Predefined Target"
            asTyped
          />
        </Box>
        <Box sx={{ gridColumnStart: { md: 3 } }}>
          <ChoiceSetting
            name="target_type"
            label="Type"
            info="Defines whether target values are interpreted in points or percentage."
            choices={limitUnits}
          />
        </Box>
        <QuantityCodeSetting
          name="target_quantity"
          fractionInfo="Selects how much of the position the target action should apply to."
          actionInfo="Defines what happens when target is reached, such as exit, add, or move logic."
        />
      </Box>
    </Box>
    <AlignedFields size={gridConfig}>
      <NumberSetting
        name="trail_sl_start_point"
        label="Trail SL to"
        info="Profit level at which the stoploss should start trailing."
        placeholder="Point at which SL starts trailing"
        asTyped
      />
      <NumberSetting
        name="trail_sl_amount"
        label="Trail SL By (Points)"
        info="Amount by which the stoploss should move once trailing begins."
        placeholder="How much to trail SL by"
        asTyped
      />
    </AlignedFields>
  </SettingSection>
);

const MtmSettings = () => (
  <SettingSection title="MTM Settings">
    <AlignedFields size={gridConfig}>
      <NumberSetting
        name="predefined_mtm_sl"
        label="MTM Stoploss"
        info="Overall mark-to-market loss limit at which positions should be protected or exited."
        placeholder="Enter MTM Stoploss"
        unit="₹"
        error="sl"
        asTyped
      />
      <NumberSetting
        name="predefined_mtm_target"
        label="MTM Target"
        info="Overall mark-to-market profit target for the account."
        placeholder="Enter MTM Target"
        unit="₹"
        error="target"
        asTyped
      />
      <NumberSetting
        name="trail_mtm_start_point"
        label="Trail MTM To"
        info="Profit level at which MTM protection should start trailing."
        placeholder="Enter point at which MTM should start trailing"
        unit="₹"
        asTyped
      />
      <NumberSetting
        name="trail_mtm_amount"
        label="Trail MTM By (Points)"
        info="Amount by which the MTM protection should move once trailing begins."
        placeholder="Enter how much to trail MTM by"
        asTyped
      />
    </AlignedFields>
  </SettingSection>
);
