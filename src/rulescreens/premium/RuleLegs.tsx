import Box from '@mui/material/Box';
import Tooltip from '@mui/material/Tooltip';
import { enqueueSnackbar } from 'notistack';
import { type ReactNode, useEffect } from 'react';
import { readSymbol } from '../../model';
import type { PremiumRule, PremiumRuleLeg } from '../../rules';
import { calculateChurningPnl } from './churningPnl';
import type { PremiumScreen } from './premiumScreens';

const nameOf = ({ tradingSymbol }: PremiumRuleLeg): string => {
  const { strike, type = 'CE' } = readSymbol(tradingSymbol);
  return `${strike}-${type}`;
};

const lines = (rule: PremiumRule, lineOf: (leg: PremiumRuleLeg) => ReactNode) =>
  // biome-ignore lint/suspicious/noArrayIndexKey: a leg is its place, two of a rule may be the same option
  rule.formData.map((leg, place) => <div key={place}>{lineOf(leg)}</div>);

const FirstLeg = (props: { text: string; all: ReactNode; placement: 'top' | 'bottom' }) => (
  <Tooltip title={props.all} placement={props.placement} describeChild disableInteractive>
    <Box component="span" sx={{ display: 'block', cursor: 'default' }}>
      {props.text}
    </Box>
  </Tooltip>
);

/** The first leg of a rule, and all of them in its tooltip. */
export const RuleLegs = ({ screen, rule }: { screen: PremiumScreen; rule: PremiumRule }) => {
  const [first] = rule.formData;
  if (!first) return null;
  if (screen.sizedBy === 'distance') return <ChurningLegs rule={rule} first={first} />;
  const added = (rule.avarageCount ?? 0) * (rule.multiplier ?? 0);
  const textOf = (leg: PremiumRuleLeg) =>
    screen.sizedBy === 'quantity' ? `${nameOf(leg)} (${(leg.qty ?? 0) + added})` : nameOf(leg);
  return <FirstLeg text={textOf(first)} all={lines(rule, textOf)} placement="top" />;
};

const ChurningLegs = ({ rule, first }: { rule: PremiumRule; first: PremiumRuleLeg }) => {
  const { entryPrice, lotSize = 0 } = rule;
  const position = { entryPrice, average: rule.average ?? 0, multiplier: rule.multiplier ?? 0, lotSize };
  const atStopLoss = calculateChurningPnl({ ...position, price: rule.stopLoss ?? 0 });
  const atTarget = calculateChurningPnl({ ...position, price: rule.target ?? 0 });

  const isInvalid = !atStopLoss;
  useEffect(() => {
    if (!isInvalid) return;
    const notice =
      "Invalid parameters for PnL calculation. 'lotSize', 'average', and 'multiplier' must be positive.";
    enqueueSnackbar(notice, { variant: 'error' });
  }, [isInvalid]);

  const all = (
    <>
      {lines(rule, (leg) => (
        <b>{nameOf(leg)}</b>
      ))}
      <div>Max Stoploss: {atStopLoss?.pnlMoney.toFixed(2)}</div>
      <div>Max Profit: {atTarget?.pnlMoney.toFixed(2)}</div>
      <div>Max Qty: {(atStopLoss?.finalLots ?? 0) * lotSize}</div>
    </>
  );
  return <FirstLeg text={`${nameOf(first)} (${rule.totalOrderCount ?? 0})`} all={all} placement="bottom" />;
};
