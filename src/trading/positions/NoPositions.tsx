import { useInstrumentStoreContext, usePositionStories } from '../../model/page';

/** What an empty grid says. An account whose positions have not been read yet may hold some. */
export const NoPositions = () => {
  const { positionBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(positionBroker.id);
  return story ? 'No positions' : 'The positions have not been read yet';
};
