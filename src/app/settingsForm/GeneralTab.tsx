import Card from '@mui/material/Card';
import Divider from '@mui/material/Divider';
import { BrokersAlias, hasPositionFilter, setting } from '../../model';
import { useInstrumentStoreContext } from '../../model/page';
import { gridConfig, gridSwitchConfig } from '../../ui/page';
import { useSettingStoreContext } from '../settingStore';
import {
  hedgeRoundings,
  indexIntervals,
  moveOffsets,
  niftyIntervals,
  orderTypes,
  positionFilters,
  roundings,
  timesInForce,
} from './choices';
import { ChoiceSetting, NumberSetting, SwitchSetting } from './fields';
import { AlignedFields, SettingSection } from './SettingSection';

const { XTS, KAMBALA, MULTITRADE, Zerodha } = BrokersAlias;

export const GeneralTab = () => (
  <Card>
    <OrderSettings />
    <Divider />
    <QuantityAndStrikeSettings />
    <Divider />
    <Switches />
  </Card>
);

const OrderSettings = () => {
  const { formData } = useSettingStoreContext()!;
  const { thirdPartyBroker } = useInstrumentStoreContext();
  const isAt = (...brokers: BrokersAlias[]) => brokers.includes(thirdPartyBroker);
  const orderType = setting(formData, 'open_order_type');
  const retries = isAt(XTS, MULTITRADE, Zerodha, KAMBALA);
  return (
    <SettingSection title="Orders">
      <AlignedFields size={gridConfig}>
        {hasPositionFilter(thirdPartyBroker) && (
          <ChoiceSetting
            name="isNetWise"
            label="Position Filter"
            info="Choose whether positions are read net-wise or day-wise from the broker."
            choices={positionFilters}
          />
        )}
        {isAt(XTS, KAMBALA) && (
          <ChoiceSetting
            name="time_in_force"
            label="TimeInForce"
            info="Time in force for orders."
            choices={timesInForce}
          />
        )}
        <ChoiceSetting
          name="open_order_type"
          label="Order Type"
          info="Controls how new entry orders are placed in the market."
          choices={orderTypes}
        />
        {orderType === 'Market Protection' && (
          <NumberSetting
            name="limit_price"
            label="Market Protection"
            info="Sets the maximum percentage range allowed when placing a protected market order."
            placeholder="Enter Market Protection"
            unit="%"
            error="limit"
            required
          />
        )}
        {orderType === 'Market Limit' && (
          <NumberSetting
            name="market_limit_modify_count"
            label="MarketLimit Modify Count"
            info="Defines how many times a market limit order can be modified before stopping."
            placeholder="Enter MarketLimit Modify Count"
            error="limit"
            required
          />
        )}
        <ChoiceSetting
          name="quantity_mode"
          label="Quantity RoundOff"
          info="Chooses whether calculated quantities are rounded down or up."
          choices={roundings}
        />
        {retries && (
          <NumberSetting
            name="retryOrder"
            label="Order Retry"
            info="Retries failed order placements this many times before giving up."
            placeholder="Order Retry (Default 2)"
            asTyped
          />
        )}
        {retries && (
          <NumberSetting
            name="retrySelfTradeOrder"
            label="Selftrade Retry"
            info="Retries orders that fail due to self-trade checks or related broker rejections."
            placeholder="Self Trade Order Retry (Default 5)"
            asTyped
          />
        )}
        <NumberSetting
          name="order_action_cooldown"
          label="Order Action Delay(s)"
          info="Minimum delay in seconds between consecutive order actions."
          placeholder="Enter Cooldown)"
          unit="Sec."
        />
        <NumberSetting
          name="exit_all_cooldown"
          label="Exit All Delay(s)"
          info="Minimum delay in seconds before another Exit All action can run."
          placeholder="Enter Cooldown"
          unit="Sec."
        />
      </AlignedFields>
    </SettingSection>
  );
};

const QuantityAndStrikeSettings = () => (
  <SettingSection title="Quantities & Strikes">
    <AlignedFields size={gridConfig}>
      <NumberSetting
        name="hedge_interval"
        label="Default Hedge Distance"
        info="Default Hedge Distance."
        placeholder="Enter Hedge Interval"
        unit="Strikes"
      />
      <ChoiceSetting
        name="initial_move_to"
        label="Initial Move To"
        info="Sets the default strike offset used for the first move-to action."
        choices={moveOffsets}
      />
      <NumberSetting
        name="lot_multiplier"
        label="Lot Multiplier"
        info="Default Multiplier applied to lot size for order quantity."
        placeholder="Enter Lot Multiplier (Default 1)"
      />
      <NumberSetting
        name="nifty_default_qty"
        label="Nifty Default Qty"
        info="Default quantity used when placing Nifty orders."
        placeholder="Nifty Default Qty"
        max={40}
      />
      <NumberSetting
        name="sensex_default_qty"
        label="Sensex Default Qty"
        info="Default quantity used when placing Sensex orders."
        placeholder="Sensex Default Qty"
        max={40}
      />
      <ChoiceSetting
        name="nifty_hedge_roundoff"
        label="Nifty Hedge RoundOff"
        info="Rounds Nifty hedge strike selection to the chosen point interval."
        choices={hedgeRoundings}
        none={0}
      />
      <ChoiceSetting
        name="sensex_hedge_roundoff"
        label="Sensex Hedge RoundOff"
        info="Rounds Sensex hedge strike selection to the chosen point interval."
        choices={hedgeRoundings}
        none={0}
      />
      <ChoiceSetting
        name="nifty_interval"
        label="Nifty Interval"
        info="Defines the strike interval steps used for Nifty move and hedge calculations."
        choices={niftyIntervals}
        none={0}
      />
      <ChoiceSetting
        name="sensex_interval"
        label="Sensex Interval"
        info="Defines the strike interval steps used for Sensex move and hedge calculations."
        choices={indexIntervals}
        none={0}
      />
      <ChoiceSetting
        name="bankNifty_interval"
        label="Banknifty Interval"
        info="Defines the strike interval steps used for Banknifty move and hedge calculations."
        choices={indexIntervals}
        none={0}
      />
    </AlignedFields>
  </SettingSection>
);

const Switches = () => {
  const { formData } = useSettingStoreContext()!;
  return (
    <SettingSection title="Switches">
      <AlignedFields size={gridSwitchConfig}>
        <SwitchSetting name="is_hedge" label="Default Hedge" info="Enables hedge legs by default." />
        <SwitchSetting
          name="hedge_on_position_add"
          label="Hedge on Position Add"
          info="Automatically adds hedge legs when quantity is added to an existing position."
        />
        <SwitchSetting
          name="isLotWisePositions"
          label="Lot Qty instead of Absolute"
          info="Shows and manages position quantities in lots instead of absolute units."
        />
        <SwitchSetting
          name="isLotWiseAdd"
          label="Lot & Freeze Quantity Mode"
          info="Applies lot-wise and Freeze limit wise quantity handling while adding more positions."
        />
        <SwitchSetting
          name="moveToOrginalInterval"
          label="Orginal Interval In MoveTo"
          info="Keeps move-to actions aligned to the original strike interval instead of recalculating a new one."
        />
        <SwitchSetting
          name="isSellFirst"
          label="Sell First On Entry"
          info="Places the sell leg before the buy leg when placing multiple orders."
        />
        <SwitchSetting
          name="isPositionWindowBelow"
          label="Position Window Below"
          info="Keeps the position window below other application windows."
        />
        <SwitchSetting
          name="cepeDiff"
          label="CE/PE Color Diff  Position"
          info="Differentiates CE and PE rows with distinct colors in the positions table."
        />
        <SwitchSetting
          name="is_auto_refresh_strangle"
          label="Auto Refresh Strangle"
          info="Automatically refetches current strangle strikes on a set time interval."
        />
        {setting(formData, 'is_auto_refresh_strangle') && (
          <NumberSetting
            name="auto_refresh_strangle_seconds"
            label="Auto Refresh Strangle (Sec.)"
            info="Time interval in seconds to auto refresh strangle strikes (minimum 5 seconds)."
            placeholder="Enter seconds (min 5)"
            unit="Sec."
            error="auto_refresh_strangle_seconds"
            min={5}
            hasArrows={false}
            showsZero
          />
        )}
      </AlignedFields>
    </SettingSection>
  );
};
