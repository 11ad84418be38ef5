export { getExchangeDataByExchangeId, getExchangeId } from '../model/page';
