import { useEffect, useMemo, useState } from 'react';
import { saveExpiryFilters, useOrderStoreContext, usePositionStories } from '../../model/page';
import { FilterPopover } from './FilterPopover';
import { heldUnderlyings, isExpiryFilterComplete, withHeld } from './positionFilters';

interface FilterSectionProps {
  brokerId: number;
  /** The element under which the filter is open; null while it is closed. */
  anchorEl: HTMLElement | null;
  setAnchorEl: (anchor: HTMLElement | null) => void;
}

/** The filter of the positions screen. It also adds what the account holds to the stored filters. */
export const FilterSection = ({ brokerId, anchorEl, setAnchorEl }: FilterSectionProps) => {
  const { data: story } = usePositionStories(brokerId);
  const { instrumentFilters, expiryFilters, setInstrumentFilters, setExpiryFilters } = useOrderStoreContext();
  // The list changes only with the contracts that are held, not with every fill.
  const contracts = JSON.stringify(heldUnderlyings(story?.data ?? []));
  const held = useMemo<ReturnType<typeof heldUnderlyings>>(() => JSON.parse(contracts), [contracts]);
  const [expanded, setExpanded] = useState(() => held.map(({ instrument }) => instrument));

  const stored = useMemo(() => ({ instrumentFilters, expiryFilters }), [instrumentFilters, expiryFilters]);
  useEffect(() => {
    const complete = withHeld(stored, held);
    if (held.some(({ instrument }) => !(instrument in stored.instrumentFilters))) {
      setInstrumentFilters(complete.instrumentFilters);
    }
    if (!isExpiryFilterComplete(stored.expiryFilters, held)) {
      setExpiryFilters(complete.expiryFilters);
      saveExpiryFilters(complete.expiryFilters);
    }
  }, [stored, held, setInstrumentFilters, setExpiryFilters]);

  return (
    anchorEl && (
      <FilterPopover
        anchorEl={anchorEl}
        onClose={() => setAnchorEl(null)}
        held={held}
        stored={stored}
        expanded={expanded}
        setExpanded={setExpanded}
      />
    )
  );
};
